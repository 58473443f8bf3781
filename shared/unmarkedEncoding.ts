/**
 * In which encoding a text is that is no Unicode: that of a Chinese Windows, or of a Western one. In "Müller" the accented
 * letter stands alone among plain ones; a Chinese character takes two bytes, and mostly has others beside it.
 */
export function unmarkedEncoding(bytes: Uint8Array): "gb18030" | "windows-1252" {
  let lone = 0;
  let together = 0;
  for (let at = 0; at < bytes.length; at++) {
    if (!isHigh(bytes[at])) continue;
    if (isHigh(bytes[at + 1])) together++;
    else lone++;
    while (isHigh(bytes[at + 1])) at++;
  }
  return lone > together ? "windows-1252" : "gb18030";
}

const isHigh = (byte = 0) => byte > 127;
