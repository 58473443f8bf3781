import { hash } from "node:crypto";
import type { Message } from "../../../runtime/models/types.ts";
import { lostLines } from "../../../runtime/tools/lostLines.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { MODEL_LIMIT, resultText } from "../../agent/tools/BackendToolResultAdapter.ts";
import { splitFrontmatter } from "../vault/pageFormat.ts";
import type { WikiWriteResult } from "../vault/WikiVault.ts";

export type PageText = Pick<WikiPage, "path" | "content">;

/** Where a call has shown or written this part of a page. It lies in the session with the call's result. */
interface SeenPart {
  path: string;
  contentHash: string;
  start: number;
  end: number;
}

type Keep = ((details: { pages: SeenPart[] }) => void) | undefined;

/** For the note that a text goes on. */
const NOTE_LENGTH = 200;
/** Of a text whose page has hardly any room left beside its other fields. */
const LEAST_LENGTH = 1_000;
/** A document stays as it was taken in, and would be believed where no page contradicts it. */
const STILL_FOUND = "原始资料里如果也有，搜索仍会找到：已经不成立的，请在页面上写明";

/**
 * What the model has of the pages. It writes them whole: over a text that it has not seen it would drop what the user or
 * another conversation has put there.
 */
export class SeenPages {
  readonly #remembered: () => readonly Message[];

  /** Gets the messages that the model still has. */
  constructor(remembered: () => readonly Message[]) {
    this.#remembered = remembered;
  }

  /** Gives a note for a model that has left lines out, or has written nothing but what it wanted to add. */
  addWritten({ page, replaced }: WikiWriteResult, keep: Keep): string | undefined {
    keep?.({ pages: [partOf(page)] });
    const before = replaced?.content ?? "";
    const [was, is] = [before.length, page.content.length];
    const advice = `整页已被替换：原来 ${was} 个字符，现在 ${is} 个。原来的内容如果仍然有效，请并入后再写一次`;
    const lost = lostLines(page.content, before);
    return `${is * 2 < was ? advice : ""}${lost && `${lost}\n${STILL_FOUND}`}`.trim() || undefined;
  }

  /** What the model gets of a page at once, from `start` on: of a longer answer it would not see the middle. */
  show(page: PageText, start: number, keep: Keep): object {
    const { path, content } = page;
    const fields = start === 0 ? page : { path };
    const room = MODEL_LIMIT - NOTE_LENGTH - resultText({ ...fields, content: "" }).length;
    const part = beginningOf(content.slice(start), Math.max(room, LEAST_LENGTH));
    const end = start + part.length;
    keep?.({ pages: [partOf(page, start, end)] });
    const note = `全文 ${content.length} 个字符，以上到第 ${end} 个为止。用 offset: ${end} 继续读取`;
    return { ...fields, content: part, ...(end < content.length && { note }) };
  }

  readonly check = (page: PageText): void => {
    if (this.#hasSeen(page)) return;
    throw new Error(
      `页面 ${page.path} 已有你还没读过的内容，没有写入。请先完整读取这个页面，把仍然有效的内容并入新的正文，再写一次。`,
    );
  };

  /** The program itself has changed pages, as when another one that they link to has a new title. */
  follow(changes: readonly { before: PageText; after: PageText }[], keep: Keep): void {
    const known = changes.filter(({ before }) => this.#hasSeen(before));
    keep?.({ pages: known.map(({ after }) => partOf(after)) });
  }

  #hasSeen(page: PageText): boolean {
    const parts = this.#remembered()
      .flatMap((one) => (one.role === "toolResult" && !one.isShortened ? pagesIn(one.details) : []))
      .filter(({ path }) => path === page.path);
    const { contentHash, end: length } = partOf(page);
    if (parts.at(-1)?.contentHash !== contentHash) return false;
    let seenEnd = 0;
    for (const part of parts) {
      if (part.contentHash === contentHash && part.start <= seenEnd) seenEnd = Math.max(seenEnd, part.end);
    }
    return seenEnd === length;
  }
}

function pagesIn(details: unknown): readonly SeenPart[] {
  return (details as { pages?: SeenPart[] } | undefined)?.pages ?? [];
}

/** One tool shows pages with their front matter, the other without: it does not count. */
function partOf({ path, content }: PageText, start = 0, end = content.length): SeenPart {
  let body = content;
  for (let parts = splitFrontmatter(body); parts; parts = splitFrontmatter(body)) body = parts.body;
  const head = content.length - body.length;
  return { path, contentHash: hash("sha256", body), start: Math.max(0, start - head), end: end - head };
}

/** As many whole lines as fit, in the form in which they reach the model. */
function beginningOf(text: string, room: number): string {
  let part = text.slice(0, room);
  while (resultText({ part }).length > room) part = part.slice(0, part.length * 0.9);
  if (part.length === text.length) return part;
  return part.slice(0, part.lastIndexOf("\n") + 1) || part;
}
