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

/** A Markdown link. Its target may contain parentheses, because many file names do. */
const LINK = /\[(?:\\.|[^\]\\]){0,1000}\]\(((?:[^()]|\([^()]*\)){0,2000})\)/g;
const TITLE_IN_BRACKETS = /^\[\[([^\]|]+)(?:\|[^\]]*)?\]\]$/;

export interface CitedSource {
  /** The whole entry in the page's list of sources. It may name several files. */
  entry: string;
  raw: string;
  /** "unverifiable" is a note that names no file, such as that the content came from a conversation. */
  kind: "resolved" | "unresolvable" | "escapes" | "external" | "unverifiable";
  /** The absolute path of the file. Missing if the file does not exist. */
  path?: string;
}

export function isMissing({ kind }: CitedSource): boolean {
  return kind === "unresolvable" || kind === "escapes";
}

/**
 * Finds the files that pages name as their sources. The agent writes their paths in any form in which a tool has shown
 * them: from the knowledge root, from the page's folder, absolute, as a link, or as a page's title. A finder remembers
 * which files exist, so each check needs a new one.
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
      // Markdown puts a file name with blanks into angle brackets.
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
    // If the cited page was moved, its old path leads nowhere. Its file is still named after its title, by which it is
    // found.
    const page =
      (title ?? isMarkdown) && this.#pathsByTitle.get(withoutMarkdownEnding(posix.basename(target)));
    if (page) return { raw, kind: "resolved", path: this.#layout.absolute(page) };
    const isElsewhere = isAbsolute(target) && !isInside(this.#layout.root, target);
    const isInRawLayer = inside.some((place) => isInside(this.#layout.raw, place));
    // A mere name such as "offer 2024.txt" may be that of a mail's attachment. Only a path with a folder has to lead to
    // a file.
    const isPath = !isElsewhere && target.includes("/") && hasEnding(target, SOURCE_ENDINGS);
    const namesFile = isLink || isInRawLayer || isPath;
    if (!namesFile) return { raw, kind: "unverifiable" };
    return { raw, kind: inside.length > 0 ? "unresolvable" : "escapes" };
  }

  #placesOf(folder: string, target: string): string[] {
    const { root } = this.#layout;
    const inRawLayer = /^\/?\.?raw\/(.*)/.exec(target)?.[1];
    if (inRawLayer !== undefined) return [resolve(root, `.raw/${inRawLayer}`)];
    // A path that begins with a slash may be absolute, or begin at the knowledge root, as links do.
    if (isAbsolute(target)) return [resolve(target), resolve(root, target.replace(/^\/+/, ""))];
    return [resolve(folder, target), resolve(root, target)];
  }

  #isThere(path: string): Promise<boolean> {
    const known = this.#isFile.get(path) ?? statOf(path).then((stats) => stats?.isFile() === true);
    this.#isFile.set(path, known);
    return known;
  }
}
