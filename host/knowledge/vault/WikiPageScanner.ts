import { readFileSync, type Stats, statSync } from "node:fs";
import { sep } from "node:path";
import { decodeText } from "../../../runtime/tools/textFiles.ts";
import { type FailureReport, reportOf } from "../../../shared/failures/Failure.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { walkFiles } from "../common/files.ts";
import { isMarkdownFile } from "../common/markdown.ts";
import type { ListedFile } from "../common/pageOverviews.ts";
import { TimeSlices } from "../common/TimeSlices.ts";
import { readLoosely } from "./pageComposition.ts";
import { displayTitle, toPage } from "./pageFormat.ts";
import { isKnowledgeDirectory, isReservedPage, type WikiLayout } from "./WikiLayout.ts";

/** A page, a file that should be one (`problem`), or one that is none by design (neither). */
interface ScannedFile extends ListedFile {
  page?: WikiPage;
  /** For the search, which also finds the text of a file that should be a page. */
  searchable?: WikiPage;
  problem?: FailureReport;
  /** What the file looked like when it was read; nothing when it could not be. */
  seen?: Pick<Stats, "mtimeMs" | "ctimeMs" | "ino">;
}

export interface PageScan {
  /** An unchanged file gives the very same object at every scan, so that whatever is derived from it can be kept. */
  pages: readonly WikiPage[];
  /** The pages, and whatever else the user has put between them. */
  searchable: readonly WikiPage[];
  malformed: ({ path: string } & FailureReport)[];
  /** Every Markdown file of the page tree. */
  files: readonly ListedFile[];
  /** Why folders could not be listed. */
  failures: unknown[];
}

/** Knows what is on the disk. Every scan looks at every file, and reads only those that have changed. */
export class WikiPageScanner {
  readonly #layout: WikiLayout;
  /** A slow scan must not put its older view in the place of a later one's. */
  readonly #queue = new SerialQueue();
  #files = new Map<string, ScannedFile>();
  #snapshot: Promise<PageScan> | undefined;

  constructor(layout: WikiLayout) {
    this.#layout = layout;
  }

  /** The latest scan, unless it has been forgotten. */
  get snapshot(): Promise<PageScan> | undefined {
    return this.#snapshot;
  }

  forgetSnapshot(): void {
    this.#snapshot = undefined;
  }

  /**
   * Never fails: what cannot be read is part of the answer. Whoever has scanned a moment ago and has written one
   * file since names it, and the other known files are not looked at again.
   */
  scan(onlyChanged?: string): Promise<PageScan> {
    this.#snapshot = this.#queue.run(() => this.#scan(onlyChanged));
    return this.#snapshot;
  }

  async #scan(onlyChanged: string | undefined): Promise<PageScan> {
    const failures: unknown[] = [];
    const paths = await walkFiles(this.#layout.root, {
      enters: isKnowledgeDirectory,
      takes: isMarkdownFile,
      onUnreadable: (error) => failures.push(error),
    });
    const files = new Map<string, ScannedFile>();
    const pages: WikiPage[] = [];
    const searchable: WikiPage[] = [];
    const malformed: PageScan["malformed"] = [];
    const slices = new TimeSlices();
    for (const path of paths) {
      const trusted = onlyChanged !== undefined && path !== onlyChanged ? this.#files.get(path) : undefined;
      const file = trusted ?? this.#lookAt(path);
      if (file) files.set(path, file);
      if (file?.page) pages.push(file.page);
      if (file?.searchable) searchable.push(file.searchable);
      if (file?.problem) malformed.push({ path, ...file.problem });
      if (slices.isOver) await slices.next();
    }
    this.#files = files;
    return { pages, searchable, malformed, files: [...files.values()], failures };
  }

  /** Without waiting: asking another thread about thousands of small files takes several times as long. */
  #lookAt(path: string): ScannedFile | undefined {
    const absolute = this.#layout.root + sep + path;
    try {
      const stats = statSync(absolute, { throwIfNoEntry: false });
      if (!stats?.isFile()) return undefined;
      const known = this.#files.get(path);
      if (known && isUnchanged(known, stats)) return known;
      const { size, mtimeMs, ctimeMs, ino } = stats;
      const raw = decodeText(readFileSync(absolute));
      const title = displayTitle(path, raw);
      return { path, title, size, seen: { mtimeMs, ctimeMs, ino }, ...this.#asPage(path, raw) };
    } catch (error) {
      return { path, title: displayTitle(path, ""), size: 0, problem: reportOf(error) };
    }
  }

  #asPage(path: string, raw: string): Pick<ScannedFile, "page" | "searchable" | "problem"> {
    if (isReservedPage(path)) return {};
    try {
      const page = toPage(path, raw);
      // The indexes need a folder for every type.
      this.#layout.category(page.type);
      return { page, searchable: page };
    } catch (error) {
      return { problem: reportOf(error), searchable: readLoosely(path, raw) };
    }
  }
}

function isUnchanged({ size, seen }: ScannedFile, now: Stats): boolean {
  return (
    size === now.size && seen?.mtimeMs === now.mtimeMs && seen.ctimeMs === now.ctimeMs && seen.ino === now.ino
  );
}
