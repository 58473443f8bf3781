import { chunksOf } from "../../shell/chunksOf.ts";

const ITEMS_IN_A_PIECE = 8;

interface CutList {
  isOrdered: boolean;
  hasTasks: boolean;
  /** Markdown texts, each a short list of a few items. */
  pieces: string[];
}

/**
 * Cuts a long list into several short ones, so that only the last items of a growing list are parsed again. Nothing for
 * a short list or any other block.
 */
export function cutList(block: string): CutList | undefined {
  const [, indent, bullet, end] = /^( {0,3})(?:([-*+])|\d{1,9}([.)]))[ \t]/.exec(block) ?? [];
  if (indent === undefined) return undefined;
  const marker = new RegExp(`^${indent}${bullet ? `\\${bullet}` : `\\d{1,9}\\${end}`}(?:[ \\t]|$)`);
  const items: string[][] = [];
  const lines = block.split("\n");
  let room = 0;
  for (const [place, line] of lines.entries()) {
    const [found] = marker.exec(line) ?? [];
    if (found !== undefined) {
      items.push([line]);
      room = found.length;
    } else if (!line.trim() || line.search(/\S/) >= room || place === lines.length - 1) {
      // While a text is being written, its last line may be a new item whose marker is not complete yet.
      items.at(-1)?.push(line);
    } else return undefined;
  }
  if (items.length <= ITEMS_IN_A_PIECE) return undefined;
  const pieces = chunksOf(items, ITEMS_IN_A_PIECE);
  // The last piece must have two items: one alone does not show whether the list has blank lines between its items.
  if (pieces.at(-1)?.length === 1) pieces.splice(-2, 2, pieces.slice(-2).flat());
  return {
    isOrdered: bullet === undefined,
    hasTasks: /^\S+[ \t]+\[[ x]\] /im.test(block),
    pieces: pieces.map((piece) => piece.flat().join("\n").trimEnd()),
  };
}
