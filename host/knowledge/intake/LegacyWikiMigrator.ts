import { rename, stat } from "node:fs/promises";
import { parse, resolve } from "node:path";
import { renameWhenFree, replaceByCopy, replaceFile } from "../../../runtime/files/atomicFile.ts";
import { exists } from "../../../runtime/files/exists.ts";
import type { WikiMigrationPlan, WikiMigrationResult, WikiPage } from "../../../shared/knowledge/wiki.ts";
import { recordOf, recordsIn, textsIn } from "../../../shared/looseValues.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { isInside } from "../../storage/isInside.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { isSameFile, readText, statOf, walkFiles } from "../common/files.ts";
import { isMarkdownFile, quotedSources } from "../common/markdown.ts";
import { TimeSlices } from "../common/TimeSlices.ts";
import { distinct, withSlashes } from "../common/text.ts";
import { composePage, titleKey, validatePageInput, withNewHeading } from "../vault/pageComposition.ts";
import {
  displayTitle,
  splitFrontmatter,
  standsForDocument,
  stringifyFrontmatter,
  toPage,
} from "../vault/pageFormat.ts";
import { MIGRATION_LOCK } from "../vault/WikiFileLock.ts";
import { CAPTURE_STATES, isKnowledgeDirectory, isReservedPage } from "../vault/WikiLayout.ts";
import type { WikiManifest } from "../vault/WikiManifestStore.ts";
import { titleTaken, type WikiVault, type WikiWriteResult, writtenMessage } from "../vault/WikiVault.ts";
import { legacyPageInput, toldApart, withMovedLinks } from "./legacyPage.ts";
import { freeTitle } from "./writeSourcePages.ts";

/**
 * The number of the current conversion, which is stored in the marker file. After conversion 1, the agent's older tools
 * went on writing pages in the old form, so every knowledge base is converted once more.
 */
const CONVERSION = 2;
const LOCK_WAIT_MS = 60_000;

interface ConversionContext {
  /** The file as a page of the vault, if it is already a valid one. */
  valid: WikiPage | undefined;
  /** The page that an earlier run has made of a file at this path. */
  former: WikiPage | undefined;
  /** Whether another page has this title, or will get it in this run. */
  isTaken: (title: string) => boolean;
  titles: ReadonlyMap<string, number>;
}

/**
 * Converts the pages and the pending list of an older knowledge base to the form of the vault, in the same folder. What
 * can't be converted stays where it is, and the next run tries again. What was converted before is left alone.
 */
export class LegacyWikiMigrator {
  readonly #vault: WikiVault;

  constructor(vault: WikiVault) {
    this.#vault = vault;
  }

  async plan(): Promise<WikiMigrationPlan> {
    const { root } = this.#vault.layout;
    await this.#vault.initialize();
    const legacyPages = await walkFiles(root, {
      enters: isKnowledgeDirectory,
      takes: (name) => isMarkdownFile(name) && !isReservedPage(name),
      onUnreadable: () => {},
    });
    return {
      legacyPages: legacyPages.sort(),
      ...(await this.#readPendingList()),
      alreadyMigrated: await this.#isConverted(),
    };
  }

  async migrate(): Promise<WikiMigrationResult> {
    // Checked without the lock, which would write a file: a converted knowledge base must be readable even on a full
    // disk.
    if (await this.#isConverted()) return this.#migrate();
    return this.#vault.lock.run(MIGRATION_LOCK, () => this.#migrate(), LOCK_WAIT_MS);
  }

  async #migrate(): Promise<WikiMigrationResult> {
    const plan = await this.plan();
    const result = { ...plan, migratedPages: [], queuedCaptures: [], skippedPages: [], complete: true };
    if (plan.alreadyMigrated) return result;
    await this.#convertPages(result);
    await this.#queuePending(result);
    await this.#takeOverSourceList();
    result.complete = result.skippedPages.length === 0;
    if (result.complete) {
      const marker = { version: CONVERSION, completedAt: new Date().toISOString(), ...result };
      await replaceFile(this.#vault.layout.migrationMarker, `${JSON.stringify(marker, null, 2)}\n`);
    }
    return result;
  }

  /**
   * Whether there is nothing left to convert. If an earlier version of the program was used since the conversion, it
   * may have written a new list of documents that still have to be worked into the pages.
   */
  async #isConverted(): Promise<boolean> {
    const { migrationMarker, legacyPendingList } = this.#vault.layout;
    if ((await this.#conversionOf(migrationMarker)) !== CONVERSION) return false;
    const [marker, pending] = await Promise.all([statOf(migrationMarker), statOf(legacyPendingList)]);
    return !marker || !pending || pending.mtimeMs <= marker.mtimeMs;
  }

  /**
   * The number of the conversion that this knowledge base went through last, or 0 if it was never converted. A damaged
   * marker file counts as conversion 1.
   */
  async #conversionOf(marker: string): Promise<number> {
    const value = await readJsonFile(marker).catch(() => null);
    return value === undefined ? 0 : Number(recordOf(value).version ?? 1);
  }

  /**
   * Takes over the list of documents that the older tools have imported. If the user imports them again, they count as
   * duplicates.
   */
  async #takeOverSourceList(): Promise<void> {
    const { layout, manifest } = this.#vault;
    const records = await readJsonFile(layout.legacySourceList).catch(() => undefined);
    const entries: WikiManifest = {};
    for (const { rawPath, digest, importedAt } of recordsIn(records)) {
      const stats = typeof rawPath === "string" ? await statOf(layout.absolute(rawPath)) : undefined;
      if (stats && typeof digest === "string") {
        entries[String(rawPath)] = { sha256: digest, size: stats.size, lastIngested: String(importedAt) };
      }
    }
    if (Object.keys(entries).length > 0) await manifest.add(entries);
  }

  async #readPendingList(): Promise<Pick<WikiMigrationPlan, "pendingPaths" | "pendingJsonCorrupt">> {
    const list = this.#vault.layout.legacyPendingList;
    try {
      return { pendingPaths: textsIn(await readJsonFile(list)) };
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
      await rename(list, `${list}.corrupt-${Date.now()}`).catch(() => {});
      return {
        pendingPaths: [],
        pendingJsonCorrupt: `.pending.json 无法解析（已备份原文件）：${error.message}`,
      };
    }
  }

  /**
   * Converts all pages in a single `change`. With a `change` for each page, the vault would be scanned and indexed
   * every time, and the time would grow with the square of the number of pages.
   */
  #convertPages({ legacyPages, migratedPages, skippedPages }: WikiMigrationResult): Promise<void> {
    return this.#vault.change(async (pages, log) => {
      const { layout } = this.#vault;
      const wasConverted = (await this.#conversionOf(layout.migrationMarker)) > 0;
      const byPath = new Map(pages.map((page) => [page.path, page]));
      const byTitle = new Map(pages.map((page) => [titleKey(page.title), page]));
      const byFormerPath = new Map(
        pages.flatMap((page) => {
          const from = page.frontmatter.legacy_path;
          return typeof from === "string" ? [[from, page] as const] : [];
        }),
      );
      const forEach = async (paths: Iterable<string>, work: (path: string) => Promise<void>) => {
        for (const path of paths) {
          await work(path).catch((error) => skippedPages.push({ path, reason: messageOf(error) }));
        }
      };

      const documents = new Set<string>();
      const others: string[] = [];
      /** How many pages have each title, or will have it after the conversion. */
      const titles = new Map<string, number>();
      const count = (title: string) => titles.set(titleKey(title), (titles.get(titleKey(title)) ?? 0) + 1);
      for (const { title } of pages) count(title);
      await forEach(legacyPages, async (path) => {
        const valid = byPath.get(path);
        if (valid && this.#liesAtItsOwnPath(valid)) return;
        const raw = await readText(layout.absolute(path));
        if (standsForDocument(raw)) documents.add(path);
        // After the first conversion, a file that is no valid page may have been written by hand. Repairing it is left
        // to its author, unless the agent's older tools have written it.
        else if (!wasConverted || isPlainPageWithSource(raw)) {
          others.push(path);
          if (!valid) count(displayTitle(path, raw));
        }
      });
      // The pages of imported documents come first. They move to a category of their own, and if a page was written
      // from a document, that page keeps the title.
      await forEach([...documents, ...others], async (path) => {
        const valid = byPath.get(path);
        const ownCount = documents.has(path) && !valid ? 0 : 1;
        const isTaken = (title: string) => {
          const holder = byTitle.get(titleKey(title));
          return (holder && holder !== valid) || (titles.get(titleKey(title)) ?? 0) > ownCount;
        };
        const written = await this.#convert(path, { valid, former: byFormerPath.get(path), isTaken, titles });
        byPath.delete(path);
        byPath.set(written.page.path, written.page);
        byFormerPath.set(path, written.page);
        if (valid) byTitle.delete(titleKey(valid.title));
        byTitle.set(titleKey(written.page.title), written.page);
        count(written.page.title);
        migratedPages.push(written.page.path);
        log(writtenMessage(written));
      });
      await this.#followMoves(byPath, byFormerPath);
    });
  }

  /**
   * Corrects links to files that have moved, in all pages. Files that an earlier run has moved count too, because a
   * crash may have ended that run before it corrected the links.
   */
  async #followMoves(
    pages: ReadonlyMap<string, WikiPage>,
    byFormerPath: ReadonlyMap<string, WikiPage>,
  ): Promise<void> {
    const moves = [...byFormerPath].filter(([from, { path }]) => from !== path && !pages.has(from));
    const moved = new Map(moves.map(([from, { path }]) => [from, path]));
    const slices = new TimeSlices();
    for (const { path, content, sources, frontmatter } of moved.size > 0 ? pages.values() : []) {
      if (slices.isOver) await slices.next();
      const follow = (text: string) => withMovedLinks(text, path, path, moved);
      const [newContent, newSources] = [follow(content), sources.map(follow)];
      if (newContent === content && newSources.every((source, at) => source === sources[at])) continue;
      const text = stringifyFrontmatter({ ...frontmatter, sources: newSources }, newContent);
      await replaceFile(this.#vault.layout.absolute(path), text);
    }
  }

  #liesAtItsOwnPath({ type, title, path }: WikiPage): boolean {
    const { layout } = this.#vault;
    return isSameFile(layout.page(type, title), layout.absolute(path));
  }

  async #convert(
    path: string,
    { valid, former, isTaken, titles }: ConversionContext,
  ): Promise<WikiWriteResult> {
    const { layout } = this.#vault;
    const file = layout.absolute(path);
    const written = legacyPageInput(path, await readText(file), (await stat(file)).mtime);
    validatePageInput(written);
    const isSameText = former?.frontmatter.legacy_updated === written.extraFrontmatter?.legacy_updated;
    // An earlier run has written the new page, but crashed before it could move this file away.
    if (former && isSameText && !isSameFile(file, layout.absolute(former.path))) {
      await renameWhenFree(file, await this.#vault.placeForOriginal(path));
      return { created: true, page: former };
    }

    const type = await this.#vault.categoryAsThere(written.type);
    const wanted = this.#possibleTitle(path, type, written.title);
    const title = isTaken(wanted)
      ? await freeTitle(this.#vault, type, titles, toldApart(wanted, path))
      : wanted;
    const target = this.#vault.pageFile(type, title);
    const staysInPlace = isSameFile(file, target);
    if (!staysInPlace && (await exists(target))) throw titleTaken(title);

    const carry = (text: string) => withMovedLinks(text, path, layout.relativeToRoot(target), new Map());
    const carried = carry(written.content);
    const content = title === wanted ? carried : withNewHeading(carried, wanted, title);
    const sources = written.sources.map(carry);
    const text = composePage({ ...written, type, title, content, sources }, valid);
    const original = await this.#vault.placeForOriginal(path);
    // A copy of the original is kept even if the page stays at its path, because the conversion drops the original's
    // own front matter.
    if (staysInPlace) await replaceByCopy(original, file);
    await replaceFile(target, text);
    if (!staysInPlace) await renameWhenFree(file, original);
    return { created: !valid, page: toPage(layout.relativeToRoot(target), text) };
  }

  /**
   * Returns the page's heading as its title. If the heading contains something that no file name can, such as a colon,
   * the title is the name of the file.
   */
  #possibleTitle(path: string, type: string, heading: string): string {
    try {
      this.#vault.pageFile(type, heading);
      return heading;
    } catch {
      return parse(path).name;
    }
  }

  async #queuePending({ pendingPaths, queuedCaptures, skippedPages }: WikiMigrationResult): Promise<void> {
    if (pendingPaths.length === 0) return;
    const { layout, queue } = this.#vault;
    const captures = await Promise.all(CAPTURE_STATES.map((state) => queue.list(state)));
    const queuedBodies = new Set(captures.flat().map(({ body }) => body));
    // The older versions' list of material to be worked in names an imported document by its source page, which the
    // conversion has just moved.
    const movedPages = new Map(
      (await this.#vault.pages()).map((page) => [page.frontmatter.legacy_path, page.path]),
    );
    for (const entry of distinct(pendingPaths)) {
      const body = `从旧版待整理清单迁移。读取证据文件并综合进 Wiki；不要仅复制原文。\n\nLegacy path: ${entry}`;
      if (queuedBodies.has(body.trim())) continue;
      const path = withSlashes(entry);
      const evidence = resolve(layout.root, movedPages.get(path) ?? path);
      if (!isInside(layout.root, evidence) || !(await exists(evidence))) {
        skippedPages.push({ path: entry, reason: "待处理来源不存在" });
        continue;
      }
      const title = `Legacy pending: ${parse(path).name}`;
      const capture = await queue.enqueue({
        title,
        body,
        captureKind: "raw-direct",
        evidence,
        suggestedAction: "augment",
      });
      queuedCaptures.push(capture.id);
    }
  }
}

/**
 * Whether the file looks like the pages that the agent's older tools wrote after the first conversion: without front
 * matter, but with a line that names the source.
 */
function isPlainPageWithSource(raw: string): boolean {
  return !splitFrontmatter(raw) && quotedSources(raw).length > 0;
}
