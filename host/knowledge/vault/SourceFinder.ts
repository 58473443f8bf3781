import { dirname, isAbsolute, posix, resolve } from "node:path";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { isInside } from "../../storage/isInside.ts";
import { hasEnding, statOf } from "../common/files.ts";
import { withoutMarkdownEnding } from "../common/markdown.ts";
import { withSlashes } from "../common/text.ts";
import type { WikiLayout } from "./WikiLayout.ts";

/** The endings of files whose text can be compared with a page. */
export const SOURCE_ENDINGS = [".md", ".txt"];

/** A target may hold parentheses, as many a file's name does. */
const LINK = /\[(?:\\.|[^\]\\]){0,1000}\]\(((?:[^()]|\([^()]*\)){0,2000})\)/g;
const TITLE_IN_BRACKETS = /^\[\[([^\]|]+)(?:\|[^\]]*)?\]\]$/;

export interface CitedSource {
  /** The page's whole entry, which may name several. */
  entry: string;
  raw: string;
  /** "unverifiable" is a note that names no file, such as that the content came from a conversation. */
  kind: "resolved" | "unresolvable" | "escapes" | "external" | "unverifiable";
  /** Absolute; only of a file that is there. */
  path?: string;
}

export function isMissing({ kind }: CitedSource): boolean {
  return kind === "unresolvable" || kind === "escapes";
}

/**
 * Finds the files that pages name as their sources, in whatever form a tool has given the path to the agent: from the
 * root, from the page's folder, absolute, as a link, or as a page's title. It knows the files as they were at first.
 */
export class SourceFinder {
  readonly #layout: WikiLayout;
  readonly #pathsByTitle: ReadonlyMap<string, string>;
  readonly #isFile = new Map<string, Promise<boolean>>();

  constructor(layout: WikiLayout, pages: readonly WikiPage[]) {
    this.#layout = layout;
    this.#pathsByTitle = new Map(pages.map(({ title, path }) => [title, path]));
  }

  async find({ path, sources }: WikiPage): Promise<CitedSource[]> {
    const folder = dirname(this.#layout.absolute(path));
    const found: CitedSource[] = [];
    for (const entry of sources) {
      const add = async (written: string, isLink: boolean) =>
        found.push({ entry, ...(await this.#classify(folder, written.trim(), isLink)) });
      // Markdown wants a name with blanks in angle brackets.
      for (const [, target = ""] of entry.matchAll(LINK)) await add(target.replace(/^<(.*)>$/, "$1"), true);
      for (const note of entry.replace(LINK, "").split(/[;；]/)) if (note.trim()) await add(note, false);
    }
    return found;
  }

  async #classify(folder: string, raw: string, isLink: boolean): Promise<Omit<CitedSource, "entry">> {
    if (/^([a-z][a-z0-9+.-]*:)?\/\//i.test(raw)) return { raw, kind: "external" };
    const title = TITLE_IN_BRACKETS.exec(raw)?.[1]?.trim();
    const target = title ?? withSlashes(percentDecoded(isLink ? raw.replace(/#.*/, "") : raw));
    const places = this.#placesOf(folder, target);
    const inside = places.filter((place) => isInside(this.#layout.root, place));
    for (const place of inside) if (await this.#isThere(place)) return { raw, kind: "resolved", path: place };

    const isMarkdown = hasEnding(target, [".md"]);
    // The page may have been moved since, and its file is still called by its title.
    const page =
      (title ?? isMarkdown) && this.#pathsByTitle.get(withoutMarkdownEnding(posix.basename(target)));
    if (page) return { raw, kind: "resolved", path: this.#layout.absolute(page) };
    const isElsewhere = isAbsolute(target) && !isInside(this.#layout.root, target);
    const isInRawLayer = inside.some((place) => isInside(this.#layout.raw, place));
    // "offer 2024.txt" may be a mail's attachment: only a path must lead to a file.
    const isPath = !isElsewhere && target.includes("/") && hasEnding(target, SOURCE_ENDINGS);
    const namesFile = isLink || isInRawLayer || isPath;
    if (!namesFile) return { raw, kind: "unverifiable" };
    return { raw, kind: inside.length > 0 ? "unresolvable" : "escapes" };
  }

  #placesOf(folder: string, target: string): string[] {
    const { root } = this.#layout;
    const inRawLayer = /^\/?\.?raw\/(.*)/.exec(target)?.[1];
    if (inRawLayer !== undefined) return [resolve(root, `.raw/${inRawLayer}`)];
    // What begins with a slash can be a whole path, or one from the root as links have it.
    if (isAbsolute(target)) return [resolve(target), resolve(root, target.replace(/^\/+/, ""))];
    return [resolve(folder, target), resolve(root, target)];
  }

  #isThere(path: string): Promise<boolean> {
    const known = this.#isFile.get(path) ?? statOf(path).then((stats) => stats?.isFile() === true);
    this.#isFile.set(path, known);
    return known;
  }
}
