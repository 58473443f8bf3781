import { rm } from "node:fs/promises";
import { join } from "node:path";

/**
 * `index.json`, its backup, and its temporary and damaged copies lie beside the folders of the conversations. So no
 * conversation may have such an id.
 */
const indexFiles = /^index\.json/i;

/**
 * A conversation's id is also the name of its folder. Every id from outside goes through this check, so that it cannot
 * name another folder.
 */
export function isConversationId(id: unknown): id is string {
  return (
    typeof id === "string" && /^[A-Za-z0-9._-]{1,160}$/.test(id) && !/^\.+$/.test(id) && !indexFiles.test(id)
  );
}

/** Where the files of a conversation lie. Each method throws on an id that could lead to another folder. */
export class ConversationFolders {
  readonly root: string;
  readonly index: string;
  readonly indexBackups: string;
  /** Holds the status of the subagents' runs of all conversations. */
  readonly subagentRuns: string;
  /**
   * Copies of files that the agent has replaced or deleted, from all conversations. The folder is hidden, so that no
   * search takes the old versions for current files.
   */
  readonly formerFiles: string;
  /**
   * Large files are copied to this folder first, and moved into their conversation's folder once they are complete. An
   * id has no blanks, so this name is never a conversation's.
   */
  readonly unfinishedCopies: string;
  /** Ids of the conversations deleted since the program started. An id leaves the list when it is used again. */
  readonly deleted = new Set<string>();
  readonly #sessions: string;

  constructor(dataDirectory: string) {
    this.root = join(dataDirectory, "conversations");
    this.index = join(this.root, "index.json");
    this.indexBackups = join(dataDirectory, "backups");
    this.subagentRuns = join(dataDirectory, "subagents");
    this.formerFiles = join(dataDirectory, ".former-files");
    this.unfinishedCopies = join(this.root, "unfinished copies");
    this.#sessions = join(dataDirectory, "sessions");
  }

  /**
   * Runs `work`, which writes into a conversation's folder. If the conversation was deleted meanwhile, the folder that
   * `work` has made again is removed.
   */
  async write<Result>(conversationId: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } finally {
      if (this.deleted.has(conversationId)) {
        await rm(this.of(conversationId), { recursive: true, force: true }).catch(() => {});
      }
    }
  }

  /**
   * Runs `work`, which writes into the folder of a conversation that certainly exists. If one with the same id was
   * deleted before, the id counts as in use again.
   */
  use<Result>(conversationId: string, work: () => Promise<Result>): Promise<Result> {
    this.deleted.delete(conversationId);
    return this.write(conversationId, work);
  }

  of(conversationId: string): string {
    return join(this.root, checked(conversationId));
  }

  /** The working folder of a conversation for which the user has chosen none, and of a chat with a stranger. */
  workspace(conversationId: string): string {
    return join(this.of(conversationId), "workspace");
  }

  /** Where earlier versions kept a conversation's session. Only needed to delete it. */
  session(conversationId: string): string {
    return join(this.#sessions, checked(conversationId));
  }

  context(conversationId: string): string {
    return join(this.of(conversationId), "context-state.json");
  }

  outputs(conversationId: string): string {
    return join(this.of(conversationId), "outputs");
  }

  attachments(conversationId: string): string {
    return join(this.outputs(conversationId), "attachments");
  }

  agentSession(conversationId: string): string {
    return join(this.outputs(conversationId), "agent-session");
  }
}

function checked(id: string): string {
  if (!isConversationId(id)) throw new Error("Invalid conversation id");
  return id;
}
