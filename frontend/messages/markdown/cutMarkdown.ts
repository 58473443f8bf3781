import { Lexer } from "marked";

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

/** Footnotes and link references bind blocks together. */
export function hasDefinitions(text: string): boolean {
  return /^ {0,3}\[[^\]\n]+\]:/m.test(text);
}
