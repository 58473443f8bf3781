import type { WikiPage } from "../../../shared/knowledge/wiki.ts";

type PageText = Pick<WikiPage, "path" | "content">;

/**
 * The pages that a run has read or written. It writes them whole: over a text that it has not seen it would drop what
 * the user or another conversation has put there.
 */
export class SeenPages {
  readonly #texts = new Map<string, string>();

  add({ path, content }: PageText): void {
    this.#texts.set(path, content);
  }

  readonly check = ({ path, content }: PageText): void => {
    if (this.#texts.get(path) === content) return;
    throw new Error(
      `页面 ${path} 已有你还没读过的内容，没有写入。请先完整读取这个页面，把仍然有效的内容并入新的正文，再写一次。`,
    );
  };
}
