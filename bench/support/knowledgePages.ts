// Makes the pages of a knowledge base from real texts: Debian's Chinese manuals, and the Markdown files of the
// installed packages.
import { existsSync, globSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { gunzipSync } from "node:zlib";
import { composePage } from "../../host/knowledge/vault/pageComposition.ts";

const REFERENCE = "/usr/share/debian-reference/debian-reference.zh-cn.txt.gz";
const MANUALS = "/usr/share/man/zh_CN/man*/*.gz";
const LONGEST_PAGE = 6000;

export interface RealPage {
  type: string;
  title: string;
  content: string;
  sources?: string[];
}

const unpacked = (path: string) => gunzipSync(readFileSync(path)).toString();
const firstLine = (text: string) => text.slice(0, text.indexOf("\n"));

function* chapters(): Generator<RealPage> {
  if (!existsSync(REFERENCE))
    console.log("  (without debian-reference-zh-cn and manpages-zh: few pages are Chinese)");
  for (const content of existsSync(REFERENCE) ? unpacked(REFERENCE).split(/^(?=\d+\.\d[\d.]*\s)/m) : []) {
    yield { type: "参考手册", title: firstLine(content), content };
  }
  for (const path of globSync(MANUALS).sort().filter(existsSync)) {
    yield { type: "命令手册", title: basename(path, ".gz"), content: unpacked(path) };
  }
  const packages = join(import.meta.dirname, "..", "..", "node_modules");
  for (const path of globSync("{*,@*/*}/*.md", { cwd: packages }).sort()) {
    for (const content of readFileSync(join(packages, path), "utf8").split(/^## /m)) {
      if (content.length < 400) continue;
      yield { type: "packages", title: `${basename(dirname(path))} ${firstLine(content)}`, content };
    }
  }
}

/** Each page links to one or two earlier ones, in such a way that a few pages are linked to often and most rarely. */
export function realPages(count: number): RealPage[] {
  const pages: RealPage[] = [];
  for (const { type, title, content } of chapters()) {
    const place = pages.length;
    if (place === count) break;
    const linked = [pages[Math.floor(place / 6)], place % 5 === 0 && pages[place - 3]];
    const links = linked.flatMap((page) => (page ? `[[${page.title}]]` : [])).join("、");
    const name = title
      .replace(/[^\p{L}\p{N}.]+/gu, " ")
      .trim()
      .slice(0, 40)
      .trim();
    const text = content.slice(0, LONGEST_PAGE).replace(/^# /gm, "");
    pages.push({ type, title: `${name} ${place}`.trim(), content: `参见 ${links}\n\n${text}` });
  }
  return pages;
}

/** Writes the pages in the current format ("vault"), or in the one that older versions of the program used. */
export function writePages(root: string, pages: RealPage[], form: "vault" | "older"): void {
  for (const [place, page] of pages.entries()) {
    const { type, title, content } = page;
    mkdirSync(join(root, type), { recursive: true });
    if (form === "older")
      writeFileSync(join(root, type, `page-${place}.md`), `# ${title}\n\n> 来源：手册\n\n${content}`);
    else
      writeFileSync(
        join(root, type, `${title}.md`),
        composePage({ sources: ["conversation"], ...page }, undefined),
      );
  }
}
