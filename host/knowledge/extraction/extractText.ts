import { runAside } from "../../../runtime/aside/runAside.ts";
import { decodeText } from "../../../runtime/tools/textFiles.ts";
import { baseName, extensionOf } from "../../../shared/fileNames.ts";
import { textOfMarkup } from "./markup.ts";
import type { OfficeDocument } from "./officeWorker.ts";

type Strategy = (bytes: Buffer) => string | Promise<string>;

/** The time that one sheet or part may take: a file of a few kilobytes can keep its reader busy for ever. */
const OFFICE_LIMIT = { limit: { ms: 60_000, message: "文件内容过多，无法提取正文" } };

const plain: Strategy = decodeText;
const markup: Strategy = (bytes) => textOfMarkup(decodeText(bytes));
const office =
  (kind: OfficeDocument["kind"]): Strategy =>
  (bytes) =>
    runAside(
      new URL("./officeWorker.ts", import.meta.url),
      { kind, bytes: new Uint8Array(bytes) },
      OFFICE_LIMIT,
    );

const STRATEGIES = new Map<string, Strategy>([
  ["md", plain],
  ["markdown", plain],
  ["txt", plain],
  ["csv", plain],
  ["tsv", plain],
  ["html", markup],
  ["htm", markup],
  ["xml", markup],
  // The readers are large: each is loaded for the first file that needs it.
  ["rtf", async (bytes) => (await import("./rtf.ts")).textOfRtf(bytes)],
  ["docx", office("docx")],
  ["pptx", office("pptx")],
  ["xlsx", office("workbook")],
  // Many a program gives a new workbook the old ending. A truly old one is no archive, and fails.
  ["xls", office("workbook")],
  ["pdf", async (bytes) => (await import("./pdf.ts")).extractPdf(bytes)],
]);

export function supportsExtraction(fileName: string): boolean {
  return STRATEGIES.has(extensionOf(fileName));
}

/** The readable text of a document; the name's ending says how to read it. Fails when there is none. */
export async function extractText(fileName: string, bytes: Buffer): Promise<string> {
  const ending = extensionOf(fileName);
  const strategy = STRATEGIES.get(ending);
  if (!strategy) throw new Error(`暂不支持 ${ending ? `.${ending}` : "无扩展名"} 文件`);
  const text = cleanExtractedText(await strategy(bytes));
  if (text) return text;
  throw new Error(
    ending === "pdf"
      ? "这个 PDF 没有可读取的文字，可能是扫描件"
      : `没有从 ${baseName(fileName)} 中读取到文字`,
  );
}

function cleanExtractedText(text: string): string {
  return text
    .replaceAll("\0", "")
    .split(/\r\n?|\n/)
    .map((line) => line.trimEnd())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}
