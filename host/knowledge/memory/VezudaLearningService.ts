import { newestFirst, parseEntryMeta, splitLessonTag } from "../../../runtime/extensions/memory/entries.ts";
import type { MemoryFiles } from "../../../runtime/extensions/memory/MemoryFiles.ts";
import { readMemorySettings } from "../../../runtime/extensions/memory/settings.ts";
import type { LearningRecordPage } from "../../../shared/api/memory.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { LESSON_CATEGORIES, type LearningRecord } from "../../../shared/memory.ts";
import { pageOf } from "./pageOf.ts";

/** Lets the user see the lessons that the agent has learned from its work, and delete them. */
export class VezudaLearningService {
  readonly #lessons: string;
  readonly #configuration: string;
  readonly #files: MemoryFiles;

  constructor(lessonsPath: string, configurationPath: string, files: MemoryFiles) {
    this.#lessons = lessonsPath;
    this.#configuration = configurationPath;
    this.#files = files;
  }

  async list(page?: unknown, pageSize?: unknown): Promise<LearningRecordPage> {
    const { reviewEnabled, nudgeInterval, correctionDetection } = readMemorySettings(this.#configuration);
    const status = { reviewEnabled, nudgeInterval, correctionDetection };
    return { ...pageOf(await this.#readRecords(), page, pageSize), status };
  }

  /** Deletes a lesson. Fails if it was moved, changed or removed since it was listed. */
  remove(id: string): Promise<void> {
    return this.#files.update(this.#lessons, (_texts, pieces) => {
      const found = pieces.findIndex((piece, position) => parseRecord(piece, position)?.id === id);
      if (found === -1) throw new Failure("memory.lessonChanged");
      return pieces.toSpliced(found, 1).filter(Boolean);
    });
  }

  async #readRecords(): Promise<LearningRecord[]> {
    const pieces = await this.#files.readPieces(this.#lessons);
    const records = pieces.flatMap((piece, position) => parseRecord(piece, position) ?? []);
    const dated = records.map((record) => ({ record, created: record.createdAt, last: record.updatedAt }));
    return newestFirst(dated).map(({ record }) => record);
  }
}

function parseRecord(piece: string, position: number): LearningRecord | undefined {
  const { content, created, last, meta } = parseEntryMeta(piece);
  const { tag, text } = splitLessonTag(content);
  if (text === "") return undefined;
  // The dates are only right if the learning loop itself has recorded the lesson. Such a lesson has further values
  // (`meta`) beside its dates.
  const dates = meta ? { createdAt: created, updatedAt: last } : {};
  return {
    id: `${position}-${dates.createdAt ?? "unknown"}-${stableHash(content)}`,
    category: LESSON_CATEGORIES.find((known) => known === tag) ?? "other",
    content: text,
    ...dates,
  };
}

function stableHash(text: string): string {
  let hash = 5381;
  for (const character of text) hash = Math.imul(hash, 33) ^ character.charCodeAt(0);
  return (hash >>> 0).toString(36);
}
