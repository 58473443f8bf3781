import { isRecord } from "../../../shared/isRecord.ts";
import type { TodoSnapshot } from "../../../shared/todos.ts";
import { log } from "../../log.ts";
import { keepDamagedFile, readJsonFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { readTaskPlans } from "./readTaskPlans.ts";

type TodoRecords = Map<string, TodoSnapshot>;

/** The todo lists of all conversations. They are in one file, which is read again for each call. */
export class ConversationTodoRepository {
  readonly #path: string;
  readonly #taskPlansPath: string;
  readonly #writer: AtomicJsonFileWriter;
  readonly #queue = new SerialQueue();
  #areTaskPlansRead = false;
  #isDamaged = false;

  constructor(path: string, taskPlansPath: string) {
    this.#path = path;
    this.#taskPlansPath = taskPlansPath;
    this.#writer = new AtomicJsonFileWriter(path);
  }

  get(conversationId: string): Promise<TodoSnapshot | null> {
    return this.#queue.run(async () => (await this.#read()).get(conversationId) ?? null);
  }

  /** Replaces the conversation's list by what `change` returns for it. */
  replace(
    conversationId: string,
    change: (previous: TodoSnapshot | null) => TodoSnapshot,
  ): Promise<TodoSnapshot> {
    return this.#queue.run(async () => {
      const records = await this.#read();
      const snapshot = change(records.get(conversationId) ?? null);
      records.set(conversationId, snapshot);
      await this.#write(records);
      return snapshot;
    });
  }

  remove(conversationId: string): Promise<void> {
    return this.#queue.run(async () => {
      const records = await this.#read();
      if (records.delete(conversationId)) await this.#write(records);
    });
  }

  async #read(): Promise<TodoRecords> {
    const document = await readJsonFile(this.#path).catch((error) => {
      // Each run of every conversation reads this file. If it is damaged, the runs must still work, without a todo
      // list.
      if (error instanceof SyntaxError) return null;
      throw error;
    });
    const records = isRecord(document) && isRecord(document.records) ? document.records : undefined;
    this.#isDamaged = document !== undefined && !records;
    if (document === undefined) return this.#takeOverTaskPlans();
    return new Map(Object.entries(records ?? {})) as TodoRecords;
  }

  async #write(records: TodoRecords): Promise<void> {
    if (this.#isDamaged) await keepDamagedFile(this.#path);
    await this.#writer.write({ version: 1, records: Object.fromEntries(records) });
  }

  /** If the file does not exist yet, the todo lists of an earlier version are taken over. */
  async #takeOverTaskPlans(): Promise<TodoRecords> {
    if (this.#areTaskPlansRead) return new Map();
    this.#areTaskPlansRead = true;
    try {
      const records = await readTaskPlans(this.#taskPlansPath);
      if (records.size > 0) await this.#write(records);
      return records;
    } catch (error) {
      log("todo", "Legacy task plan migration failed:", error);
      return new Map();
    }
  }
}
