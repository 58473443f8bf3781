import { Lexer } from "marked";
import { chunksOf } from "../../shell/chunksOf.ts";

/** A text and its top-level blocks; joined, these are the text. */
export interface CutMarkdown {
  text: string;
  blocks: readonly string[];
}

/**
 * Cuts a text into blocks, so that a growing answer has only its last ones parsed again. Give the cut of the last
 * time: where the text has only grown, most of it is kept.
 */
export function cutMarkdown(text: string, previous?: CutMarkdown): CutMarkdown {
  const blocks: string[] = [];
  let end = 0;
  if (previous && text.startsWith(previous.text)) {
    // The last two are not settled: one line more can join them, or make a heading or a table of the last.
    blocks.push(...previous.blocks.slice(0, -2));
    end = previous.text.length - previous.blocks.slice(-2).join("").length;
  }
  for (const { type, raw } of new Lexer().blockTokens(text.slice(end))) {
    // The lexer changes white space in rare cases; what follows then stays in one piece.
    if (!text.startsWith(raw, end)) break;
    if (type === "space" && blocks.length > 0) blocks.push(blocks.pop() + raw);
    else blocks.push(raw);
    end += raw.length;
  }
  if (end < text.length) blocks.push(text.slice(end));
  return { text, blocks };
}

/**
 * Footnotes and link references bind blocks together. Those before the first that may hold one stay as they are:
 * a widget among them is not loaded anew when its answer ends.
 */
export function joinReferences(blocks: readonly string[]): readonly string[] {
  const mayRefer = (block: string) => block.includes("[") && !isOneFence(block);
  if (!blocks.some((block) => mayRefer(block) && hasDefinitions(block))) return blocks;
  const first = blocks.findIndex(mayRefer);
  return [...blocks.slice(0, first), blocks.slice(first).join("")];
}

function isOneFence(block: string): boolean {
  return block.startsWith("```") && block.trimEnd().endsWith("```");
}

function hasDefinitions(text: string): boolean {
  // Also inside a quote or a list, and with a label that has an escaped bracket or several lines.
  return /^[ \t>*+\d.)-]*\[(?:\\.|[^\\[\]])+\]:/m.test(text);
}

const MOST_MARKS = 2000;

/**
 * Whether a block would hold the window up: the parser compares the brackets and stars of a paragraph with each other,
 * which takes it minutes for some ten thousand.
 */
export function isTooIntricate(block: string): boolean {
  if (countMarks(block) <= MOST_MARKS) return false;
  const lexer = new Lexer();
  lexer.blockTokens(block);
  return lexer.inlineQueue.some(({ src }) => countMarks(src) > MOST_MARKS);
}

function countMarks(text: string): number {
  return text.match(/[[\]*_~`]/g)?.length ?? 0;
}

const ROWS_IN_A_PIECE = 8;

/**
 * A long table as several short ones with the same head, so that a growing table has only its last rows parsed
 * again. Nothing for any other block.
 */
export function cutTable(block: string): string[] | undefined {
  const [names = "", rule = "", ...rows] = block.trimEnd().split("\n");
  const head = `${names}\n${rule}`;
  if (rows.length <= ROWS_IN_A_PIECE || new Lexer().blockTokens(head)[0]?.type !== "table") return undefined;
  // The last may still be on its way to its first bar.
  if (!rows.slice(0, -1).every((row) => row.includes("|"))) return undefined;
  return chunksOf(rows, ROWS_IN_A_PIECE).map((piece) => [head, ...piece].join("\n"));
}
