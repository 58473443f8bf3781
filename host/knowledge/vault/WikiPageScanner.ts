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

/**
 * A Markdown file among the pages. It has a `page` if it is a valid one, and a `problem` if it should be one but is
 * not. The program's own files, such as indexes, have neither.
 */
interface ScannedFile extends ListedFile {
  page?: WikiPage;
  /** What the search looks through: the page or, if the file is no valid one, its text. */
  searchable?: WikiPage;
  problem?: FailureReport;
  /** The file's times and number when it was read, by which a change is noticed. Missing if it could not be read. */
  seen?: Pick<Stats, "mtimeMs" | "ctimeMs" | "ino">;
}

export interface PageScan {
  /**
   * An unchanged file gives the same object in every scan. What was computed from a page can therefore be kept for that
   * object.
   */
  pages: readonly WikiPage[];
  /** The pages, and the other Markdown files that the user has put among them. */
  searchable: readonly WikiPage[];
  malformed: ({ path: string } & FailureReport)[];
  /** Every Markdown file among the pages, valid or not. */
  files: readonly ListedFile[];
  /** The errors for folders that could not be listed. */
  failures: unknown[];
}

/** Reads the pages from the disk. Each scan checks every file, but reads only those that have changed. */
export class WikiPageScanner {
  readonly #layout: WikiLayout;
  /** Runs one scan after another, so that a slow one can't replace the result of a later one. */
  readonly #queue = new SerialQueue();
  #files = new Map<string, ScannedFile>();
  #snapshot: Promise<PageScan> | undefined;

  constructor(layout: WikiLayout) {
    this.#layout = layout;
  }

  /** The result of the latest scan. Undefined after `forgetSnapshot`. */
  get snapshot(): Promise<PageScan> | undefined {
    return this.#snapshot;
  }

  forgetSnapshot(): void {
    this.#snapshot = undefined;
  }

  /**
   * Never fails: the result also tells which files can't be read. A caller that has just scanned and has written one
   * file since passes its path as `onlyChanged`. The other known files are then not checked again.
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

  /** Synchronous on purpose: for thousands of small files, asynchronous calls take several times as long. */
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
      // Throws if the page's type can't be the name of a folder. Each type needs a folder for its index.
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
