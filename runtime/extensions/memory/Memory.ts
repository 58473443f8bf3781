import {
  LESSON_CATEGORIES,
  type LessonCategory,
  MEMORY_CATEGORIES,
  type MemoryCategory,
  type MemoryEntry,
} from "../../../shared/memory.ts";
import { replaceFile } from "../../files/atomicFile.ts";
import type { AskForList } from "./askForList.ts";
import { merged } from "./consolidation.ts";
import {
  encodeEntry,
  entryDate,
  joinEntries,
  parseEntries,
  parseEntryMeta,
  splitLessonTag,
  storedForm,
} from "./entries.ts";
import { holdsCredential } from "./holdsCredential.ts";
import type { MemoryFiles } from "./MemoryFiles.ts";
import { type MemoryLayout, NO_PROJECT } from "./MemoryLayout.ts";
import type { MemorySettings } from "./settings.ts";

export const MEMORY_TARGETS = [...MEMORY_CATEGORIES, "lesson"] as const;

export type MemoryTarget = (typeof MEMORY_TARGETS)[number];

const KEPT_LESSONS = 200;
const LONGEST_LESSON = 1_000;

export interface MemoryOptions {
  files: MemoryFiles;
  layout: MemoryLayout;
  settings: MemorySettings;
  workspacePath: string | undefined;
  /** Cleans a text for use in a prompt. `blocked` means that no prompt may contain it at all. */
  screen(text: string): { content: string; blocked: boolean };
  /**
   * Whether the program itself maintains this entry, because it comes from an older memory file. Such entries are not
   * merged with others: the program would add them again.
   */
  isManaged(content: string): boolean;
  askForList: AskForList;
}

export interface Addition {
  target: MemoryTarget;
  content: string;
  category?: LessonCategory;
  /** Whether the model saved a lesson with a tool, or a review of the conversation did. */
  source: "tool" | "review";
}

class MemoryFullError extends Error {
  constructor(target: MemoryTarget, limit: number) {
    super(
      `The ${target} memory is full (${limit} characters). Nothing was saved. Remove or shorten entries that no longer matter, then try again.`,
    );
  }
}

/** The memory as one session sees it. Tools and reviews change it only through this class, under the same checks. */
export class Memory {
  readonly #options: MemoryOptions;
  readonly #paths: Record<MemoryTarget, string | null>;

  constructor(options: MemoryOptions) {
    const { layout, workspacePath } = options;
    this.#options = options;
    this.#paths = {
      user: layout.user,
      global: layout.global,
      project: layout.currentProjectMemoryPath(workspacePath),
      lesson: layout.lessons,
    };
  }

  get hasProject(): boolean {
    return this.#paths.project !== null;
  }

  limitOf(category: MemoryCategory): number {
    const { userCharLimit, memoryCharLimit } = this.#options.settings;
    return category === "user" ? userCharLimit : memoryCharLimit;
  }

  /** All entries in the file's order, unchecked. What a model gets must go through `shown`. */
  async read(target: MemoryTarget): Promise<MemoryEntry[]> {
    const path = this.#paths[target];
    return path === null ? [] : parseEntries(await this.#options.files.read(path));
  }

  /** The entries that a model may read. Checked on every read, because other programs write these files, too. */
  shown(entries: readonly MemoryEntry[]): MemoryEntry[] {
    return entries.flatMap((entry) => {
      const { content, blocked } = this.#options.screen(entry.content);
      return blocked || content === "" || holdsCredential(content) ? [] : { ...entry, content };
    });
  }

  /** Gives false when the memory holds this text already. */
  async add(
    { target, content, category = "insight", source }: Addition,
    signal: AbortSignal,
  ): Promise<boolean> {
    const text = this.#checked(target, content);
    if (target === "lesson") {
      return this.#append(target, { content: tagged(text, category), meta: `source=${source}` });
    }
    try {
      return await this.#append(target, { content: text });
    } catch (error) {
      const { autoConsolidate, memoryOverflowStrategy } = this.#options.settings;
      const mayConsolidate = autoConsolidate && memoryOverflowStrategy === "auto-consolidate";
      if (!(error instanceof MemoryFullError && mayConsolidate)) throw error;
      await this.#consolidate(target, text.length, signal).catch((failure) =>
        console.warn(`[memory] The ${target} memory was not consolidated: ${failure.message}`),
      );
      signal.throwIfAborted();
      return this.#append(target, { content: text });
    }
  }

  async replace(target: MemoryTarget, oldText: string, content: string): Promise<void> {
    const text = this.#checked(target, content);
    await this.#update(target, (texts) => {
      const position = this.#positionOf(texts, oldText);
      const old = parseEntryMeta(texts[position] as string);
      const entry = { ...old, content: text, last: undefined };
      if (target === "lesson") entry.content = tagged(text, splitLessonTag(old.content).tag ?? "insight");
      if (entry.content === old.content) return texts;
      if (includes(target, texts.toSpliced(position, 1), entry.content)) return texts.toSpliced(position, 1);
      const changed = texts.with(position, encodeEntry(entry, entryDate()));
      // A document over its limit may still be shortened, so the limit only counts when the entry grows.
      if (text.length > old.content.length) this.#assertFits(target, changed);
      return changed;
    });
  }

  async remove(target: MemoryTarget, oldText: string): Promise<void> {
    await this.#update(target, (texts) => texts.toSpliced(this.#positionOf(texts, oldText), 1));
  }

  #checked(target: MemoryTarget, written: string): string {
    const { content, blocked } = this.#options.screen(parseEntryMeta(written).content);
    if (blocked) {
      throw new Error("Refused: the text reads like an attempt to change your rules. Nothing was saved.");
    }
    if (holdsCredential(content)) {
      throw new Error("Refused: keys, tokens and passwords are never kept in memory. Nothing was saved.");
    }
    const text = storedForm(content);
    const limit = target === "lesson" ? LONGEST_LESSON : this.limitOf(target);
    if (text === "") throw new Error("content must not be empty");
    if (text.length > limit)
      throw new Error(`The entry is longer than ${limit} characters. Keep only its gist.`);
    return text;
  }

  async #append(target: MemoryTarget, entry: MemoryEntry): Promise<boolean> {
    let isNew = false;
    await this.#update(target, (texts) => {
      isNew = !includes(target, texts, entry.content);
      if (!isNew) return texts;
      const changed = [...texts, encodeEntry(entry, entryDate())];
      this.#assertFits(target, changed);
      return target === "lesson" ? changed.slice(-KEPT_LESSONS) : changed;
    });
    return isNew;
  }

  #assertFits(target: MemoryTarget, texts: string[]): void {
    if (target !== "lesson" && this.#sizeOf(texts) > this.limitOf(target)) {
      throw new MemoryFullError(target, this.limitOf(target));
    }
  }

  /** The number of characters that the entries take up in a prompt. */
  #sizeOf(texts: string[]): number {
    return this.shown(parseEntries(texts)).reduce((size, { content }) => size + content.length, 0);
  }

  /** Has the model shorten a full document. If the document changes in the meantime, the model's answer is dropped. */
  async #consolidate(category: MemoryCategory, needed: number, signal: AbortSignal): Promise<void> {
    const { files, isManaged, askForList } = this.#options;
    const path = this.#pathOf(category);
    const texts = await files.read(path);
    const own = texts.filter((text) => !isManaged(text) && this.#sizeOf([text]) > 0);
    const others = texts.filter((text) => !own.includes(text));
    const room = this.limitOf(category) - needed - this.#sizeOf(others);
    if (own.length === 0 || room <= 0) return;
    const contents = await merged(askForList, this.shown(parseEntries(own)), room, signal);
    const result = [...new Set(contents.map((content) => this.#checked(category, content)))].map(
      (content) =>
        own.find((text) => parseEntryMeta(text).content === content) ?? encodeEntry({ content }, entryDate()),
    );
    if (result.length === 0 || this.#sizeOf(result) >= this.#sizeOf(own)) {
      throw new Error("The answer is empty, or no shorter");
    }
    await files.update(path, async (present) => {
      if (joinEntries(present) !== joinEntries(texts)) throw new Error("It has changed meanwhile");
      await replaceFile(`${path}.before`, joinEntries(texts));
      return [...result, ...others];
    });
  }

  #positionOf(texts: string[], oldText: string): number {
    const wanted = collapsed(oldText);
    if (wanted === "") throw new Error("old_text must not be empty");
    const contents = texts.map((text) => collapsed(parseEntryMeta(text).content));
    const holding = texts.filter((_, position) => contents[position]?.includes(wanted));
    // If several entries contain the text, take the one that is exactly this text. Otherwise an entry that is also part
    // of a longer one could never be named.
    const position = holding.length === 1 ? texts.indexOf(holding[0] as string) : contents.indexOf(wanted);
    if (position !== -1) return position;
    const candidates = this.shown(parseEntries(holding.length > 0 ? holding : texts.slice(-20)));
    const finding = holding.length > 0 ? `${holding.length} entries hold` : "No entry holds";
    const list = candidates.map(({ content }) => `\n- ${collapsed(content).slice(0, 200).toWellFormed()}`);
    throw new Error(`${finding} old_text; it must lie in exactly one. Nothing was changed.${list.join("")}`);
  }

  #update(target: MemoryTarget, change: (texts: string[]) => string[]): Promise<void> {
    return this.#options.files.update(this.#pathOf(target), change);
  }

  #pathOf(target: MemoryTarget): string {
    const path = this.#paths[target];
    if (path === null) throw new Error(NO_PROJECT);
    return path;
  }
}

/**
 * Puts a lesson's category before its text, unless one stands there already: models copy it along when they quote a
 * lesson.
 */
function tagged(text: string, tag: string): string {
  const written = splitLessonTag(text).tag;
  return LESSON_CATEGORIES.some((category) => category === written) ? text : `[${tag}] ${text}`;
}

/** Whether the memory already holds this text. For lessons the tag does not count. */
function includes(target: MemoryTarget, texts: string[], content: string): boolean {
  const gist = (text: string) => collapsed(target === "lesson" ? splitLessonTag(text).text : text);
  const wanted = gist(content);
  return parseEntries(texts).some((entry) => gist(entry.content) === wanted);
}

function collapsed(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}
