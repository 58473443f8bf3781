// For the agent's own scripts: "$TAVO_NODE" "$TAVO_PDF" SOURCE TARGET makes a PDF of a page or a Word document; "-" is a page
// on standard input. Without TARGET it draws the pages of SOURCE, from the one whose number follows.
import { readFile } from "node:fs/promises";
import { dirname, extname } from "node:path";
import { buffer } from "node:stream/consumers";
import { pathToFileURL } from "node:url";
import { decodeText } from "../../runtime/tools/textFiles.ts";
import { drawPages } from "./convert/drawPages.ts";
import { printPage } from "./convert/printPage.ts";
import { printWithOffice } from "./convert/printWithOffice.ts";
import { placeFile } from "./placeFile.ts";

const PAGE = /^\.(html?|xhtml)$/i;

/** For computers without any program that prints Word documents. */
function wordPage(document: Buffer): string {
  const script = pathToFileURL(process.env.TAVO_WORD_PAGE ?? "");
  return `<!doctype html><body><script src="${script}"></script>
    <script>settings = drawDocument("${document.toString("base64")}")</script>`;
}

async function pdfOf(source: string): Promise<Buffer> {
  const type = source === "-" ? ".html" : extname(source).toLowerCase();
  if (type === ".pdf") return readFile(source);
  const bytes = await (source === "-" ? buffer(process.stdin) : readFile(source));
  if (PAGE.test(type)) return printPage(decodeText(bytes), source === "-" ? process.cwd() : dirname(source));
  const printed = await printWithOffice(source);
  if (printed) return printed;
  if (type !== ".docx") throw new Error(`No program on this computer prints ${source}`);
  return printPage(wordPage(bytes), dirname(source));
}

try {
  const [source = "-", target] = process.argv.slice(2);
  const pdf = await pdfOf(source);
  if (target && !/^\d+$/.test(target)) {
    await placeFile(target, pdf);
    console.log(target);
  } else {
    const { pictures, pageCount } = await drawPages(pdf, Number(target ?? 1));
    console.log([`${pageCount} pages`, ...pictures].join("\n"));
  }
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
