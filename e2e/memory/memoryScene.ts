import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ModelRequest } from "../support/modelServer/ModelServer.ts";

export const USER = "agent-runtime/.memory-engine/USER.md";
export const GLOBAL = "agent-runtime/.memory-engine/MEMORY.md";
export const LESSONS = "agent-runtime/.memory-engine/failures.md";

/** The files below `.tavo` of a test's home, read and written behind the program's back. */
export class StateFiles {
  readonly #root: string;

  constructor(home: string) {
    this.#root = join(home, ".tavo");
  }

  path(name: string): string {
    return join(this.#root, name);
  }

  read(name: string): string {
    return existsSync(this.path(name)) ? readFileSync(this.path(name), "utf8") : "";
  }

  write(name: string, text: string): void {
    mkdirSync(dirname(this.path(name)), { recursive: true });
    writeFileSync(this.path(name), text);
  }

  /** Writes a memory file whose entries are all of one day. */
  fill(name: string, contents: string[], day = "2025-03-01"): void {
    const meta = name === LESSONS ? ", source=review" : "";
    this.write(
      name,
      contents.map((text) => `${text} <!-- created=${day}, last=${day}${meta} -->\n`).join("§\n"),
    );
  }

  /** The entries of a memory file, without their dates. */
  contents(name: string): string[] {
    const entries = this.read(name).split("\n§\n").filter(Boolean);
    return entries.map((entry) => entry.replace(/ <!-- created=.*-->\n?$/, ""));
  }
}

/** The texts of a request's messages; the first is its system prompt. */
export function textsOf(request: ModelRequest | undefined): string[] {
  const messages = (request?.body.messages ?? []) as { content: unknown }[];
  return messages.map(({ content }) => (typeof content === "string" ? content : JSON.stringify(content)));
}
