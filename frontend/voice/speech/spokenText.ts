const MIN_SPEAKABLE_CHARACTERS = 4;
const LEADING_PUNCTUATION = /^[\s，。！？、；：,.!?;:…~～]+/;

/**
 * Removes Markdown's marks, which must not be read aloud. Between digits and in addresses the same characters mean
 * something else, and stay.
 */
export function toSpeakableText(text: string): string {
  return (
    text
      .replace(/\[([^[\]]*)\]\([^()]*(?:\([^()]*\)[^()]*)*\)/g, "$1")
      // Struck-out text is not spoken, such as the old price in "~~15~~ 12 dollars". The "~~" of "好的~~" strikes nothing
      // out and only sounds friendly.
      .replace(/~~(?=\S)[^~，。！？!?\n]+~~|\|/g, " ")
      .replace(/\*\*|`|^[ \t]*(?:#+|\*|>)(?!\S)/gm, "")
      .replace(/(?<![a-z\d)%])[*_](?=\S)|(?<=\S)[*_](?![a-z\d(])/gi, "")
      .replace(/\s*\n\s*/g, "，")
      .replace(/，{2,}/g, "，")
      .trim()
  );
}

/**
 * For a text that is still being written: cuts off an end that may become something else. It may be the beginning of a
 * link, of which only the label is spoken, or of a tag or a report, which are not spoken at all.
 */
export function withoutUnfinishedEnd(text: string): string {
  return text.replace(
    /(\[[^[\]\n]*(\](\([^()\s]*)?)?|【[^】\n]{0,4}|<[!/]?[a-z\d]*(\s+[a-z]*)?|`+[a-z]*)$/i,
    "",
  );
}

/**
 * For a text that is still being written: cuts off the last word or number, which may be incomplete and would be spoken
 * in halves. A Chinese character is always complete.
 */
export function withoutUnfinishedWord(text: string): string {
  return text.replace(/[^\s\p{Script=Han}]+$/u, "");
}

/** The number of letters and digits, in any script. */
export function speakableLength(text: string): number {
  return text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
}

/** Whether the text is long enough to be worth a request to the speech service. */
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
