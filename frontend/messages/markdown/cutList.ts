import { chunksOf } from "../../shell/chunksOf.ts";

const ITEMS_IN_A_PIECE = 8;

interface CutList {
  isOrdered: boolean;
  hasTasks: boolean;
  /** Short lists of a few items each. */
  pieces: string[];
}

/**
 * A long list as several short ones, so that a growing list has only its last items parsed again. Nothing for any other
 * block.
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
      // The last line may still be on its way to its marker.
      items.at(-1)?.push(line);
    } else return undefined;
  }
  if (items.length <= ITEMS_IN_A_PIECE) return undefined;
  const pieces = chunksOf(items, ITEMS_IN_A_PIECE);
  // One item alone does not tell whether the list has room between its items.
  if (pieces.at(-1)?.length === 1) pieces.splice(-2, 2, pieces.slice(-2).flat());
  return {
    isOrdered: bullet === undefined,
    hasTasks: /^\S+[ \t]+\[[ x]\] /im.test(block),
    pieces: pieces.map((piece) => piece.flat().join("\n").trimEnd()),
  };
}
