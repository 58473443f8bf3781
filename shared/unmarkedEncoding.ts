/**
 * In which encoding a text is that is no Unicode: that of a Chinese Windows, or of a Western one. In "Müller" the accented
 * letter stands alone among plain ones; a Chinese character takes two bytes, and mostly has others beside it.
 */
export function unmarkedEncoding(bytes: Uint8Array): "gb18030" | "windows-1252" {
  let lone = 0;
  let together = 0;
  for (let at = 0; at < bytes.length; at++) {
    if (!isHigh(bytes[at])) continue;
    if (isLongCharacter(bytes, at)) {
      together++;
      at += 3;
      continue;
    }
    const start = at;
    while (isHigh(bytes[at + 1])) at++;
    // "Grüße" has two in the middle of a word. So has damaged UTF-8, but there the second stands for no letter.
    const isPair = at === start + 1 && isAccentedLetter(bytes[at]);
    const isInWord = isPair && isSmallLetter(bytes[start - 1]) && isSmallLetter(bytes[at + 1]);
    if ((at === start || isInWord) && !isChineseSign(bytes, start)) lone++;
    else together++;
  }
  return lone > together ? "windows-1252" : "gb18030";
}

const isHigh = (byte = 0) => byte > 127;
const isDigit = (byte = 0) => byte >= 48 && byte <= 57;
const isAccentedLetter = (byte = 0) => byte >= 0xc0;
const isSmallLetter = (byte = 0) => byte >= 97 && byte <= 122;

/**
 * On a Chinese Windows the apostrophe of "don’t" and the dash of "10–20" take two bytes as well. The first stands for a
 * sign on a Western one, where no word has such a sign in it, and no text a "¨" alone.
 */
function isChineseSign(bytes: Uint8Array, at: number): boolean {
  const [first = 0, second] = bytes.subarray(at, at + 2);
  return first === 0xa8 || (first > 0xa0 && first < 0xaa && isHigh(second));
}

/** One of four bytes, such as a smiley, of which every other one is a digit. */
function isLongCharacter(bytes: Uint8Array, at: number): boolean {
  return isDigit(bytes[at + 1]) && isHigh(bytes[at + 2]) && isDigit(bytes[at + 3]);
}
