import { rm } from "node:fs/promises";
import { join } from "node:path";

/** The index, its backup, its temporary and its damaged copies lie among the conversations' own folders. */
const indexFiles = /^index\.json/i;

/** Conversation ids name folders, so they come from anywhere only through this check. */
export function isConversationId(id: unknown): id is string {
  return (
    typeof id === "string" && /^[A-Za-z0-9._-]{1,160}$/.test(id) && !/^\.+$/.test(id) && !indexFiles.test(id)
  );
}

/** Where the parts of a conversation lie. Each path refuses an id that could lead elsewhere. */
export class ConversationFolders {
  readonly root: string;
  readonly index: string;
  readonly indexBackups: string;
  /** Holds the status of delegated runs, whichever conversation they belong to. */
  readonly subagentRuns: string;
  /** What the agent has replaced or deleted, in whichever conversation. Hidden, so that no search takes it for today's. */
  readonly formerFiles: string;
  /** Here large files are copied, until they are whole and go into their conversation. No id has blanks. */
  readonly unfinishedCopies: string;
  /** Ids of the conversations that were deleted since the start, and not used again. */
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

  /** Lets `work` write into a conversation's folder, which does not come back by it when it was deleted meanwhile. */
  async write<Result>(conversationId: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } finally {
      if (this.deleted.has(conversationId)) {
        await rm(this.of(conversationId), { recursive: true, force: true }).catch(() => {});
      }
    }
  }

  /** The same for what only a conversation that is there can ask for. It may have the id of a deleted one. */
  use<Result>(conversationId: string, work: () => Promise<Result>): Promise<Result> {
    this.deleted.delete(conversationId);
    return this.write(conversationId, work);
  }

  of(conversationId: string): string {
    return join(this.root, checked(conversationId));
  }

  /** The working folder of a conversation for which the user has chosen none, and of one with strangers. */
  workspace(conversationId: string): string {
    return join(this.of(conversationId), "workspace");
  }

  /** Of earlier versions. */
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
