import { decodeText } from "../../../runtime/tools/textFiles.ts";
import { textOfMarkup } from "./markup.ts";
import { textOfRtf } from "./rtf.ts";

/** Readers for formats that are text files themselves, such as Markdown, HTML and RTF. */
export const lightReaders = {
  plain: decodeText,
  markup: (bytes: Buffer) => textOfMarkup(decodeText(bytes)),
  rtf: textOfRtf,
};
