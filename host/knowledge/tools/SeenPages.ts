import { hash } from "node:crypto";
import type { Message } from "../../../runtime/models/types.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { MODEL_LIMIT, resultText } from "../../agent/tools/BackendToolResultAdapter.ts";
import { splitFrontmatter } from "../vault/pageFormat.ts";

type PageText = Pick<WikiPage, "path" | "content">;

/**
 * A part of a page that a tool call has shown to the model, or that the model has written. It is stored in the session
 * with the call's result.
 */
interface SeenPart {
  path: string;
  contentHash: string;
  start: number;
  end: number;
}

type Keep = ((details: { pages: SeenPart[] }) => void) | undefined;

/** Room for the note that tells the model how to read the rest of a text. */
const NOTE_LENGTH = 200;
/**
 * The room, in characters, that a page's text always gets in a tool's result, even if the page's other fields take up
 * all of it.
 */
const LEAST_LENGTH = 1_000;

/**
 * Knows which pages the model has read or written in a conversation. The model always writes a page as a whole. If it
 * had not read the page before, it would delete what the user or another conversation has written there.
 */
export class SeenPages {
  readonly #remembered: () => readonly Message[];

  /** `remembered` returns the messages that the model still has in its context. */
  constructor(remembered: () => readonly Message[]) {
    this.#remembered = remembered;
  }

  add(page: PageText, keep: Keep): void {
    keep?.({ pages: [partOf(page)] });
  }

  /**
   * Returns as much of a page as the model can get at once, from the character `start` on. A longer result would be
   * shortened in the middle on its way to the model.
   */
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

  #hasSeen(page: PageText): boolean {
    const { path, contentHash, end: length } = partOf(page);
    const parts = this.#remembered()
      .flatMap((message) =>
        message.role === "toolResult" && !message.isShortened ? pagesIn(message.details) : [],
      )
      .filter((part) => part.path === path && part.contentHash === contentHash);
    let seenEnd = 0;
    for (const { start, end } of parts) if (start <= seenEnd) seenEnd = Math.max(seenEnd, end);
    return parts.length > 0 && seenEnd === length;
  }
}

function pagesIn(details: unknown): readonly SeenPart[] {
  return (details as { pages?: SeenPart[] } | undefined)?.pages ?? [];
}

/**
 * `start` and `end` are counted from the end of the front matter, because only one of the two tools that read pages
 * gives the model a page's text with its front matter.
 */
function partOf({ path, content }: PageText, start = 0, end = content.length): SeenPart {
  const body = splitFrontmatter(content)?.body ?? content;
  const head = content.length - body.length;
  return { path, contentHash: hash("sha256", body), start: Math.max(0, start - head), end: end - head };
}

/** Returns as many whole lines as fit into `room`, measured in the form in which the model gets them. */
function beginningOf(text: string, room: number): string {
  let part = text.slice(0, room);
  while (resultText({ part }).length > room) part = part.slice(0, part.length * 0.9);
  if (part.length === text.length) return part;
  return part.slice(0, part.lastIndexOf("\n") + 1) || part;
}
