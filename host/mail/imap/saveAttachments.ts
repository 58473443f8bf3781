import { mkdir, rm, writeFile } from "node:fs/promises";
import { join, parse } from "node:path";
import type { Attachment } from "mailparser";
import { detectExtension } from "nodemailer/lib/mime-funcs";
import { baseName, extensionOf } from "../../../shared/fileNames.ts";

const MAX_ATTACHMENT_BYTES = 25 * 2 ** 20;
/** With its ending and a number, a name then stays within the 255 that file systems allow. */
const MAX_STEM_BYTES = 200;
const MAX_ENDING_LENGTH = 10;
/** They turn round what follows: a program's name then reads as a document's. */
const TURNING_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;

/** A part without a name gets the ending of its kind, or no program would open it. */
export function attachmentName({
  filename,
  contentType,
}: Pick<Attachment, "filename" | "contentType">): string {
  if (filename) return decodedName(filename).replace(TURNING_MARKS, "");
  const ending = detectExtension(contentType);
  return ending === "bin" ? "attachment" : `attachment.${ending}`;
}

/** Some mailers put quotation marks around an encoded name, and nobody decodes it then. */
function decodedName(filename: string): string {
  if (!/%[c-f][\da-f]%[89ab][\da-f]/i.test(filename)) return filename;
  try {
    return decodeURIComponent(filename.replace(/^utf-8'.*?'/i, ""));
  } catch {
    return filename;
  }
}

/** Writes all attachments, or those of one name, and gives their paths. Nothing is overwritten. */
export async function saveAttachments(
  attachments: Attachment[],
  folder: string,
  requestedName?: string,
): Promise<string[]> {
  await mkdir(folder, { recursive: true });
  const paths: string[] = [];
  for (const attachment of attachments) {
    const { content } = attachment;
    const name = safeName(attachmentName(attachment));
    if (requestedName && name !== safeName(requestedName)) continue;
    if (content.length > MAX_ATTACHMENT_BYTES) throw new Error(`附件超过 25MB 限制：${name}`);
    paths.push(await writeNewFile(folder, name, content));
  }
  if (requestedName && paths.length === 0) throw new Error(`未找到附件：${requestedName}`);
  return paths;
}

/** The sender has chosen the name. */
function safeName(filename: string): string {
  const clean = baseName(filename).replace(/[<>:"/\\|?*\p{Cc}]|\.\./gu, "_");
  // No program on Windows could open or delete a file whose name ends like that.
  const name = clean.replace(/[. ]+$/, "") || "attachment";
  const extension = extensionOf(name);
  const ending = extension && extension.length <= MAX_ENDING_LENGTH ? name.slice(-extension.length - 1) : "";
  const stem = Buffer.from(name.slice(0, name.length - ending.length));
  // A character that is cut in two is left out.
  return new TextDecoder().decode(stem.subarray(0, MAX_STEM_BYTES), { stream: true }) + ending;
}

async function writeNewFile(folder: string, filename: string, content: Buffer): Promise<string> {
  const { name, ext } = parse(filename);
  for (let count = 0; ; count++) {
    const path = join(folder, count === 0 ? filename : `${name}-${count}${ext}`);
    try {
      // Neither a second call nor a link of that name gets between the look and the write.
      await writeFile(path, content, { flag: "wx" });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "EEXIST") continue;
      // Of a full disk: half a quotation must not pass for a whole one.
      await rm(path, { force: true }).catch(() => {});
      throw error;
    }
  }
}
