import { lostLines } from "../../../runtime/tools/lostLines.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { MODEL_LIMIT, resultText } from "../../agent/tools/BackendToolResultAdapter.ts";
import { splitFrontmatter } from "../vault/pageFormat.ts";

export type PageText = Pick<WikiPage, "path" | "content">;

/** For the note that a text goes on. */
const NOTE_LENGTH = 200;
/** Of a text whose page has hardly any room left beside its other fields. */
const LEAST_LENGTH = 1_000;

/**
 * The pages that a run has read or written. It writes them whole: over a text that it has not seen it would drop what
 * the user or another conversation has put there.
 */
export class SeenPages {
  readonly #texts = new Map<string, string>();
  /** How far the run has read texts that it gets in parts. */
  readonly #begun = new Map<string, { content: string; end: number }>();

  add({ path, content }: PageText): void {
    this.#texts.set(path, content);
  }

  /** Gives a note for a model that has left lines out, or has written nothing but what it wanted to add. */
  addWritten(page: PageText): string | undefined {
    const seen = this.#texts.get(page.path) ?? "";
    const before = splitFrontmatter(seen)?.body ?? seen;
    this.add(page);
    const [was, is] = [before.length, page.content.length];
    const advice = `整页已被替换：原来 ${was} 个字符，现在 ${is} 个。原来的内容如果仍然有效，请并入后再写一次`;
    return `${is * 2 < was ? advice : ""}${lostLines(page.content, before)}`.trim() || undefined;
  }

  /** The program itself has changed a page, as when another one that it links to has a new title. */
  readonly follow = (before: PageText, after: PageText): void => {
    if (this.#hasSeen(before)) this.add(after);
  };

  /** What the model gets of a page at once, from `start` on: of a longer answer it would not see the middle. */
  show(page: PageText, start: number): object {
    const { path, content } = page;
    const fields = start === 0 ? page : { path };
    const room = MODEL_LIMIT - NOTE_LENGTH - resultText({ ...fields, content: "" }).length;
    const part = beginningOf(content.slice(start), Math.max(room, LEAST_LENGTH));
    const end = start + part.length;
    const begun = this.#begun.get(path);
    const seenEnd = begun?.content === content ? begun.end : 0;
    if (start <= seenEnd) this.#begun.set(path, { content, end: Math.max(seenEnd, end) });
    if (start <= seenEnd && end === content.length) this.add(page);
    const note = `全文 ${content.length} 个字符，以上到第 ${end} 个为止。用 offset: ${end} 继续读取`;
    return { ...fields, content: part, ...(end < content.length && { note }) };
  }

  readonly check = (page: PageText): void => {
    if (this.#hasSeen(page)) return;
    throw new Error(
      `页面 ${page.path} 已有你还没读过的内容，没有写入。请先完整读取这个页面，把仍然有效的内容并入新的正文，再写一次。`,
    );
  };

  #hasSeen({ path, content }: PageText): boolean {
    const seen = this.#texts.get(path);
    // One tool shows pages with their front matter, the other without.
    return seen !== undefined && [seen, splitFrontmatter(seen)?.body].includes(content);
  }
}

/** As many whole lines as fit, in the form in which they reach the model. */
function beginningOf(text: string, room: number): string {
  let part = text.slice(0, room);
  while (resultText({ part }).length > room) part = part.slice(0, part.length * 0.9);
  if (part.length === text.length) return part;
  return part.slice(0, part.lastIndexOf("\n") + 1) || part;
}
