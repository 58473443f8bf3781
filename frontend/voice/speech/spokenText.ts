const MIN_SPEAKABLE_CHARACTERS = 4;
const LEADING_PUNCTUATION = /^[\s，。！？、；：,.!?;:…~～]+/;

/** Without the marks that only a reader needs. Between figures and in addresses the same signs mean something. */
export function toSpeakableText(text: string): string {
  return (
    text
      .replace(/\[([^[\]]*)\]\([^()]*(?:\([^()]*\)[^()]*)*\)/g, "$1")
      // The old price in "~~15~~ 12 dollars" holds no longer; "好的~~" is only friendly.
      .replace(/~~(?=\S)[^~，。！？!?\n]+~~|\|/g, " ")
      .replace(/\*\*|`|^[ \t]*(?:#+|\*|>)(?!\S)/gm, "")
      .replace(/(?<![a-z\d)%])[*_](?=\S)|(?<=\S)[*_](?![a-z\d(])/gi, "")
      .replace(/\s*\n\s*/g, "，")
      .replace(/，{2,}/g, "，")
      .trim()
  );
}

/**
 * A growing text without what may still turn into something else: a link of which only the label will be spoken, a
 * tag or the fence of a report, which will not be spoken at all.
 */
export function withoutUnfinishedEnd(text: string): string {
  return text.replace(
    /(\[[^[\]\n]*(\](\([^()\s]*)?)?|【[^】\n]{0,4}|<[!/]?[a-z\d]*(\s+[a-z]*)?|`+[a-z]*)$/i,
    "",
  );
}

/** A growing text without the word or number at its end, which would be spoken in halves. A Chinese character is whole. */
export function withoutUnfinishedWord(text: string): string {
  return text.replace(/[^\s\p{Script=Han}]+$/u, "");
}

/** Letters and digits, of any script. */
export function speakableLength(text: string): number {
  return text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
}

/** Too short a text is not worth a request. */
export function isSpeakableText(text: string): boolean {
  return speakableLength(text) >= MIN_SPEAKABLE_CHARACTERS;
}

export function withoutLeadingPunctuation(text: string): string {
  return text.replace(LEADING_PUNCTUATION, "");
}

/** `rest` is what follows the last sentence that has ended. */
export function splitSentences(text: string): { sentences: string[]; rest: string } {
  const ended = text.match(/[^。！？!?；;\n]*[。！？!?；;\n]/g) ?? [];
  return {
    sentences: ended.map((sentence) => sentence.trim()).filter((sentence) => sentence.length > 1),
    rest: text.slice(ended.join("").length),
  };
}
