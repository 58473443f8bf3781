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
  readonly #sessions: string;

  constructor(dataDirectory: string) {
    this.root = join(dataDirectory, "conversations");
    this.index = join(this.root, "index.json");
    this.indexBackups = join(dataDirectory, "backups");
    this.subagentRuns = join(dataDirectory, "subagents");
    this.#sessions = join(dataDirectory, "sessions");
  }

  of(conversationId: string): string {
    return join(this.root, checked(conversationId));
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
