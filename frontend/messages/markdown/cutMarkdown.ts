import { Lexer } from "marked";
import { chunksOf } from "../../shell/chunksOf.ts";

/** A text and its top-level blocks; joined, these are the text. */
export interface CutMarkdown {
  text: string;
  blocks: readonly string[];
}

/**
 * Cuts a text into blocks, so that only the last ones of a growing answer are parsed again. Where `previous` is the cut
 * of an earlier state of the same text, most of it is kept.
 */
export function cutMarkdown(text: string, previous?: CutMarkdown): CutMarkdown {
  const blocks: string[] = [];
  let end = 0;
  if (previous && text.startsWith(previous.text)) {
    // The last two blocks may still change: another line can join them, or make the last one a heading or a table.
    blocks.push(...previous.blocks.slice(0, -2));
    end = previous.text.length - previous.blocks.slice(-2).join("").length;
  }
  for (const { type, raw } of new Lexer().blockTokens(text.slice(end))) {
    // In rare cases the lexer changes white space, so that its block is not found in the text. The rest of the text
    // then stays in one piece.
    if (!text.startsWith(raw, end)) break;
    if (type === "space" && blocks.length > 0) blocks.push(blocks.pop() + raw);
    else blocks.push(raw);
    end += raw.length;
  }
  if (end < text.length) blocks.push(text.slice(end));
  return { text, blocks };
}

/**
 * Blocks with footnotes or link references have to be parsed as one. Those before the first possible reference stay
 * separate, so that a widget among them is not loaded anew when the answer ends.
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
  // The definition of a link or a footnote may also stand in a quote or a list, and its label may have an escaped
  // bracket or several lines.
  return /^[ \t>*+\d.)-]*\[(?:\\.|[^\\[\]])+\]:/m.test(text);
}

const MOST_MARKS = 2000;

/**
 * Whether parsing the block would freeze the window: the parser compares the brackets and stars of a paragraph with
 * each other, which takes minutes for some ten thousand of them.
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
 * Cuts a long table into several short ones with the same head, so that only the last rows of a growing table are
 * parsed again. Nothing for a short table or any other block.
 */
export function cutTable(block: string): string[] | undefined {
  const [names = "", rule = "", ...rows] = block.trimEnd().split("\n");
  const head = `${names}\n${rule}`;
  if (rows.length <= ROWS_IN_A_PIECE || new Lexer().blockTokens(head)[0]?.type !== "table") return undefined;
  // While a table is being written, its last row may not have got its first "|" yet.
  if (!rows.slice(0, -1).every((row) => row.includes("|"))) return undefined;
  return chunksOf(rows, ROWS_IN_A_PIECE).map((piece) => [head, ...piece].join("\n"));
}
