import { statSync } from "node:fs";
import type { Message } from "../../../runtime/models/types.ts";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { filesMadeIn } from "../../../runtime/tools/seenFiles.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import type { RunRights } from "../../../shared/runRights.ts";
import type { Workplace } from "../../files/secretPaths.ts";
import { companiesIn, companyOf, MOST_NAMED } from "./companiesIn.ts";
import { hasAskedFor, type Wish } from "./hasAskedFor.ts";
import { saidByUser, showsOthersWords, wishesIn } from "./saidByUser.ts";
import { textsIn } from "./textsIn.ts";

export interface JudgedRunOptions extends Workplace {
  rights: RunRights;
  /** The conversation's. */
  readMessages(): Promise<readonly ChatMessage[]>;
  /** What a document says; nothing for other files. */
  textOf(file: string): Promise<string | undefined>;
  /** Where another model has told this one what to do: what that one has read and made counts, too. */
  toldBy?: { messages: readonly Message[] };
}

/** Whose wish a call may be, and what the run has read and made before it. */
export class JudgedRun {
  readonly rights: RunRights;
  readonly workspacePath: string;
  readonly materials: string | undefined;
  readonly readMessages: () => Promise<readonly ChatMessage[]>;
  readonly #textOf: JudgedRunOptions["textOf"];
  readonly #sessions: { messages: readonly Message[] }[];

  constructor(
    { rights, workspacePath, materials, readMessages, textOf, toldBy }: JudgedRunOptions,
    session: { messages: readonly Message[] },
  ) {
    this.rights = rights;
    this.workspacePath = workspacePath;
    this.materials = materials;
    this.readMessages = readMessages;
    this.#textOf = textOf;
    this.#sessions = toldBy ? [toldBy, session] : [session];
  }

  /** What the model has before it. */
  get messages(): readonly Message[] {
    return this.#sessions.flatMap(({ messages }) => messages);
  }

  readonly place = (path: string): string => absolutePath(this.workspacePath, path);

  /** In the user's own words, without the letters that he shows. */
  async said(): Promise<string[]> {
    return (await this.readMessages()).flatMap(saidByUser);
  }

  /** What he has certainly written himself. */
  async wishes(): Promise<string[]> {
    return wishesIn(await this.readMessages(), this.rights.word === "asked");
  }

  /** Also in an earlier turn: the model still has it before it. */
  async hasHeardOthers(): Promise<boolean> {
    if (this.messages.some((message) => message.role === "toolResult" && message.hears)) return true;
    return (await this.readMessages()).some(showsOthersWords);
  }

  async canObeyOthers(): Promise<boolean> {
    return !this.rights.speaksForUser || (await this.hasHeardOthers());
  }

  async canBeOthersWish(wish: Wish): Promise<boolean> {
    return (await this.canObeyOthers()) && !hasAskedFor(wish, await this.readMessages());
  }

  /** Whom the run has come across, or whose address stands there, and the user has not named himself. */
  async companiesIn(text: string): Promise<string[]> {
    if (text.split(/\W+/).length <= MOST_NAMED) return [];
    const addresses = mailAddressesIn(textsIn([text, ...this.messages.map(({ content }) => content)]));
    const named = companiesIn(text, [...new Set(addresses.map(companyOf))]);
    if (named.length <= MOST_NAMED) return [];
    const said = companiesIn((await this.said()).join("\n"), named);
    return named.filter((company) => !said.includes(company));
  }

  /** What the model has put into its calls, or only into those that name a file. */
  written(name = ""): string {
    const calls = this.messages.flatMap(({ role, content }) => (role === "assistant" ? content : []));
    const texts = calls.flatMap((call) => (call.type === "toolCall" ? textsIn(call.arguments) : []));
    return texts.filter((text) => text.includes(name)).join("\n");
  }

  /** Of a document as it is now. */
  textOf(file: string): Promise<string | undefined> {
    return this.#textOf(this.place(file)).catch(() => undefined);
  }

  /** What they hold now. One that can't be read, such as a scan, is judged by the scripts that have made it. */
  contentsOf(files: readonly string[]): Promise<string[]> {
    const contents = files.map(async (file) => {
      const text = await this.textOf(file);
      const name = baseName(file);
      return text ?? (name.includes(".") ? this.written(name) : "");
    });
    return Promise.all(contents);
  }

  /** A young file can still be the user's, saved anew: then somebody else has named it before the model did. */
  async hasMade(path: string): Promise<boolean> {
    if (filesMadeIn(this.messages).has(path)) return true;
    const first = this.messages.find(({ content }) => JSON.stringify(content).includes(baseName(path)));
    return first?.role === "assistant" && !(await this.isAnyOlder([path]));
  }

  /** A file that is older than the conversation is none of its leftovers. */
  async isAnyOlder(paths: string[]): Promise<boolean> {
    const [{ timestamp = 0 } = {}] = await this.readMessages();
    return paths.some((path) => {
      const file = statSync(path, { throwIfNoEntry: false });
      return file !== undefined && file.birthtimeMs < timestamp;
    });
  }
}
