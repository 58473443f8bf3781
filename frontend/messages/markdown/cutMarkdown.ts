import { Lexer } from "marked";

/**
 * Cuts a text into its top-level blocks, so that a growing answer has only its last ones parsed again. Joined,
 * the blocks are the text. Give the blocks of the last time to have those kept that the text still begins with.
 */
export function cutMarkdown(text: string, previous: readonly string[] = []): string[] {
  const blocks: string[] = [];
  let end = 0;
  // The last two are not settled: one line more can join them, or make a heading or a table of the last.
  for (const block of previous.slice(0, -2)) {
    if (!text.startsWith(block, end)) break;
    blocks.push(block);
    end += block.length;
  }
  for (const { type, raw } of new Lexer().blockTokens(text.slice(end))) {
    // The lexer changes white space in rare cases; what follows then stays in one piece.
    if (!text.startsWith(raw, end)) break;
    if (type === "space" && blocks.length > 0) blocks.push(blocks.pop() + raw);
    else blocks.push(raw);
    end += raw.length;
  }
  if (end < text.length) blocks.push(text.slice(end));
  return blocks;
}

/** Footnotes and link references bind blocks together. */
export function hasDefinitions(text: string): boolean {
  return /^ {0,3}\[[^\]\n]+\]:/m.test(text);
}
