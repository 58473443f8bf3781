import type { Message } from "../models/types.ts";
import type { SeenFile } from "./seenFiles.ts";

/** The content of files, each as its hash. It lies in the session with the command's result. */
export interface LeftFiles {
  left: Record<string, string>;
  /** Those that the command has given a new content. Missing in sessions of earlier versions. */
  made?: string[];
  /** What those held before that it has worked on. */
  found?: Record<string, string>;
  /** As the conversation itself has last made or first seen them: what is new since then comes from others. */
  own?: Record<string, string>;
}

/** What a conversation knows of files by the results of its calls. */
export class KnownFiles {
  readonly #history: readonly Message[];
  readonly #details: readonly Partial<SeenFile & LeftFiles>[];

  constructor(history: readonly Message[]) {
    this.#history = history;
    this.#details = history.map((one) => Object(one.role === "toolResult" && one.details));
  }

  /** What the present turn alone has told. */
  get ofTurn(): KnownFiles {
    const start = this.#history.findLastIndex(({ role }) => role === "user") + 1;
    return new KnownFiles(this.#history.slice(start));
  }

  /** As its last call has left or seen the file. */
  contentOf(file: string): string | undefined {
    return this.#last(({ file: seen, contentHash, left }) => (seen === file ? contentHash : left?.[file]));
  }

  /** As the conversation itself has last made or first seen the file. */
  ownContentOf(file: string): string | undefined {
    return this.#last(({ own }) => own?.[file]);
  }

  /** As its calls have found the file, before they changed it. */
  foundContentOf(file: string): string | undefined {
    return this.#details.find(({ made }) => made?.includes(file))?.found?.[file];
  }

  /** Whether the file held this before its calls changed it. Put back by one of them, it is still the user's. */
  hasFound(file: string, content: string): boolean {
    return this.#details.some(({ found }) => found?.[file] === content) && !this.hasMade(file, content);
  }

  /** What its calls have written. */
  get made(): string[] {
    const made = this.#details.flatMap((one) => one.made ?? (one.file && !one.lines ? one.file : []));
    return [...new Set(made)];
  }

  hasMade(file: string, content?: string): boolean {
    return this.#details.some(
      ({ left, made }) => made?.includes(file) && (content === undefined || left?.[file] === content),
    );
  }

  /** A script tells what it has made, and "present" what it shows, in their results alone. */
  has(file: string): boolean {
    const plain = (text: string) => text.replace(/\\+/g, "/");
    const isNamedBy = (message: Message) =>
      message.role === "toolResult" &&
      !message.isError &&
      plain(JSON.stringify(message.content)).includes(plain(file));
    return this.contentOf(file) !== undefined || this.#history.some(isNamedBy);
  }

  #last(read: (details: Partial<SeenFile & LeftFiles>) => string | undefined): string | undefined {
    return read(this.#details.findLast(read) ?? {});
  }
}
