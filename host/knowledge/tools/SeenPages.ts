import { hash } from "node:crypto";
import type { Message } from "../../../runtime/models/types.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { MODEL_LIMIT, resultText } from "../../agent/tools/BackendToolResultAdapter.ts";
import { splitFrontmatter } from "../vault/pageFormat.ts";

type PageText = Pick<WikiPage, "path" | "content">;

/** A part of a page that a call has shown or written. It lies in the session with the call's result. */
interface SeenPart {
  path: string;
  contentHash: string;
  start: number;
  end: number;
}

type Keep = ((details: { pages: SeenPart[] }) => void) | undefined;

/** Room for the note which says that a text goes on. */
const NOTE_LENGTH = 200;
/** So much of a text is shown even when the page's other fields take up all the room. */
const LEAST_LENGTH = 1_000;

/**
 * The pages that a conversation has read or written. The model writes them whole: over a text that it has not seen it
 * would drop what the user or another conversation has put there.
 */
export class SeenPages {
  readonly #remembered: () => readonly Message[];

  /** Gets the messages that the model still has. */
  constructor(remembered: () => readonly Message[]) {
    this.#remembered = remembered;
  }

  add(page: PageText, keep: Keep): void {
    keep?.({ pages: [partOf(page)] });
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

/** Without its front matter, which only one of the tools shows. */
function partOf({ path, content }: PageText, start = 0, end = content.length): SeenPart {
  const body = splitFrontmatter(content)?.body ?? content;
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
