const TARGET_LENGTH = 480;
/** A text that exceeds the target length by no more than this is not cut. */
const LEEWAY = 50;
/** How many characters a cut may be from its ideal place, so that a chunk ends with a sentence. */
const REACH = 100;
/** A piece of at most this many characters is too short for a chunk of its own, and is joined to the one before. */
const SHORTEST = 10;
const SENTENCE_MARKS = "。！？；\n";

/**
 * Cuts the text into chunks of about the target length, if possible at the end of a sentence, else between two words.
 * Nothing is lost.
 */
export function chunkTexts(texts: readonly string[], target = TARGET_LENGTH): string[] {
  if (texts.length === 0) return [];
  const text = texts.join("\n").trim();
  if (text.length <= target + LEEWAY) return [text];
  const chunks: string[] = [];
  let chunkStart = 0;
  for (let start = 0; start < text.length; ) {
    const end = cutBehind(text, start, target);
    const piece = text.slice(start, end).trim();
    if (piece.length > SHORTEST || chunks.length === 0) {
      chunkStart = start;
      chunks.push(piece);
    } else {
      chunks[chunks.length - 1] = text.slice(chunkStart, end).trim();
    }
    start = end;
  }
  return chunks;
}

function cutBehind(text: string, start: number, target: number): number {
  const ideal = start + target;
  if (ideal >= text.length) return text.length;
  const last = Math.min(text.length, ideal + REACH) - 1;
  const isMark = (at: number) => SENTENCE_MARKS.includes(text.charAt(at));
  let best = Number.POSITIVE_INFINITY;
  for (let cut = Math.max(start + REACH, ideal - REACH) + 1; cut <= last; cut++) {
    const isNearer = Math.abs(cut - ideal) < Math.abs(best - ideal);
    if (isNearer && isMark(cut - 1) && !isMark(cut)) best = cut;
  }
  if (best <= last) return best;
  // Without an end of a sentence, cuts at a space: a search would not find a word that is cut in two.
  const space = text.lastIndexOf(" ", ideal);
  if (space > Math.max(start, ideal - REACH)) return space + 1;
  // An emoji or a rare Chinese character takes two places of a string. The cut must not fall between them.
  const splitsCharacter = (text.codePointAt(ideal - 1) ?? 0) > 0xffff;
  return splitsCharacter ? ideal - 1 : ideal;
}
