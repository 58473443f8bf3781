import { runAside } from "../../../runtime/aside/runAside.ts";
import { baseName, extensionOf } from "../../../shared/fileNames.ts";
import type { AsideDocument } from "./documentWorker.ts";
import { lightReaders } from "./lightReaders.ts";
import { extractPdf } from "./pdf.ts";
import { cleanExtractedText } from "./sections.ts";

type Strategy = (bytes: Buffer, isForAgent?: boolean) => Promise<string>;

/**
 * How long the extraction of one sheet or part may take. A file of a few kilobytes can be made in such a way that it
 * would never end.
 */
const LIMIT = { limit: { ms: 60_000, message: "文件内容过多，无法提取正文" } };

/** A document up to this size is read at once, whatever it contains: starting another thread would take longer. */
const LARGEST_AT_ONCE = 64 * 2 ** 10;

const aside =
  (kind: AsideDocument["kind"]): Strategy =>
  (bytes, isForAgent) => {
    const document: AsideDocument = { kind, bytes: new Uint8Array(bytes), isForAgent };
    return runAside(new URL("./documentWorker.ts", import.meta.url), document, LIMIT);
  };
const light =
  (kind: keyof typeof lightReaders): Strategy =>
  async (bytes) =>
    bytes.length > LARGEST_AT_ONCE ? aside(kind)(bytes) : cleanExtractedText(await lightReaders[kind](bytes));
const plain = light("plain");
const markup = light("markup");

const STRATEGIES = new Map<string, Strategy>([
  ["md", plain],
  ["markdown", plain],
  ["txt", plain],
  ["csv", plain],
  ["tsv", plain],
  ["html", markup],
  ["htm", markup],
  ["xml", markup],
  ["rtf", light("rtf")],
  ["docx", aside("docx")],
  ["pptx", aside("pptx")],
  ["xlsx", aside("workbook")],
  // Many programs give a workbook in today's format the old ending. A really old one is converted for the agent, but
  // refused by an import.
  ["xls", aside("workbook")],
  ["pdf", (bytes) => extractPdf(bytes)],
]);

export function supportsExtraction(fileName: string): boolean {
  return STRATEGIES.has(extensionOf(fileName));
}

/** Returns the readable text of a document; fails if there is none. The ending of `fileName` says how to read it. */
export async function extractText(
  fileName: string,
  bytes: Buffer,
  { isForAgent = false } = {},
): Promise<string> {
  const ending = extensionOf(fileName);
  const strategy = STRATEGIES.get(ending);
  if (!strategy) throw new Error(`暂不支持 ${ending ? `.${ending}` : "无扩展名"} 文件`);
  const text = await strategy(bytes, isForAgent);
  if (text) return text;
  throw new Error(
    ending === "pdf"
      ? "这个 PDF 没有可读取的文字，可能是扫描件"
      : `没有从 ${baseName(fileName)} 中读取到文字`,
  );
}
