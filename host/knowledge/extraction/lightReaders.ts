import { decodeText } from "../../../runtime/tools/textFiles.ts";
import { textOfMarkup } from "./markup.ts";
import { textOfRtf } from "./rtf.ts";

/** Of formats that are texts themselves. */
export const lightReaders = {
  plain: decodeText,
  markup: (bytes: Buffer) => textOfMarkup(decodeText(bytes)),
  rtf: textOfRtf,
};
