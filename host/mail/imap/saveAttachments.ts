import { mkdir, writeFile } from "node:fs/promises";
import { join, parse } from "node:path";
import type { Attachment } from "mailparser";
import { baseName } from "../../../shared/fileNames.ts";

const MAX_ATTACHMENT_BYTES = 25 * 2 ** 20;

/** Writes all attachments, or those of one name, and gives their paths. Nothing is overwritten. */
export async function saveAttachments(
  attachments: Attachment[],
  folder: string,
  requestedName?: string,
): Promise<string[]> {
  await mkdir(folder, { recursive: true });
  const paths: string[] = [];
  for (const { filename, content } of attachments) {
    const name = safeName(filename);
    if (requestedName && name !== safeName(requestedName)) continue;
    if (content.length > MAX_ATTACHMENT_BYTES) throw new Error(`附件超过 25MB 限制：${name}`);
    paths.push(await writeNewFile(folder, name, content));
  }
  if (requestedName && paths.length === 0) throw new Error(`未找到附件：${requestedName}`);
  return paths;
}

/** The sender has chosen the name. */
function safeName(filename = ""): string {
  const name = baseName(filename).replace(/[<>:"/\\|?*\p{Cc}]|\.\./gu, "_");
  // No program on Windows could open or delete a file whose name ends like that.
  return name.replace(/[. ]+$/, "") || "attachment";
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
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}
