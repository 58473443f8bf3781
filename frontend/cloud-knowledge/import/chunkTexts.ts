const TARGET_LENGTH = 480;
/** A text that is longer than the target by no more than this stays whole. */
const LEEWAY = 50;
/** How far a cut may move from its ideal place to the end of a sentence. */
const REACH = 100;
/** Shorter pieces join the one before. */
const SHORTEST = 10;
const SENTENCE_MARKS = "。！？；\n";

/** Cuts the text into chunks of about the target length, where it can at the end of a sentence, else of a word. Nothing is lost. */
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
  // A word that is cut in two is found by no search.
  const space = text.lastIndexOf(" ", ideal);
  if (space > Math.max(start, ideal - REACH)) return space + 1;
  // A character beyond the first 65,536 takes two places.
  const splitsCharacter = (text.codePointAt(ideal - 1) ?? 0) > 0xffff;
  return splitsCharacter ? ideal - 1 : ideal;
}
