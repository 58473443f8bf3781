import { isRecord } from "../../../shared/isRecord.ts";
import type { McpServerConfig } from "../../../shared/mcp.ts";
import { log } from "../../log.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import type { AcpContentAdmission, AcpMessage, AcpUserMessage } from "./AcpContentAdmission.ts";
import { AcpContentError } from "./AcpContentError.ts";

const RECORD_VERSION = 1;

/** What a client sends when it opens a session. */
export interface AcpSessionSetup {
  sessionId: string;
  cwd: string;
  /** Never written to the disk: the variables and headers of these servers can be secrets. */
  mcpServers: McpServerConfig[];
}

export interface AcpSession extends AcpSessionSetup {
  history: AcpMessage[];
  active?: ActivePrompt | undefined;
  /** The connections that have created or loaded this session. It ends when the last of them is closed. */
  readonly connections: Set<object>;
  readonly record: AtomicJsonFileWriter;
}

export interface ActivePrompt {
  readonly stop: AbortController;
  readonly completion: PromiseWithResolvers<void>;
}

/**
 * The open sessions of all connections. A session also has a record on the disk, from which it can be loaded again.
 * That stays until a client closes the session.
 */
export class AcpSessionRegistry {
  readonly #content: AcpContentAdmission;
  readonly #endWork: (sessionId: string) => Promise<void>;
  readonly #sessions = new Map<string, AcpSession>();
  /** By session id: resolves when an ending session has finished its work. It can't be loaded again before that. */
  readonly #endings = new Map<string, Promise<void>>();

  /** `endWork` ends the background work of a session's conversation. */
  constructor(content: AcpContentAdmission, endWork: (sessionId: string) => Promise<void>) {
    this.#content = content;
    this.#endWork = endWork;
  }

  async create(setup: AcpSessionSetup, connection: object): Promise<void> {
    const session = this.#open(setup, []);
    session.connections.add(connection);
    await save(session);
  }

  /** If the session is open already, it keeps its folder and its MCP servers, whatever `setup` says. */
  async load(setup: AcpSessionSetup, connection: object): Promise<AcpSession> {
    const { sessionId } = setup;
    // If the session is just ending, its last answer may not be on the disk yet.
    await this.#endings.get(sessionId)?.catch(() => {});
    const history = this.#sessions.has(sessionId) ? undefined : await this.#storedHistory(sessionId);
    // Another request may have opened the session while its history was being read.
    const session =
      history && !this.#sessions.has(sessionId) ? this.#open(setup, history) : this.require(sessionId);
    session.connections.add(connection);
    return session;
  }

  require(sessionId: string): AcpSession {
    const session = this.#sessions.get(sessionId);
    if (!session) throw new AcpContentError(`unknown ACP session: ${sessionId}`);
    return session;
  }

  begin(session: AcpSession): ActivePrompt {
    if (session.active) throw new AcpContentError("a prompt is already in flight for this session");
    session.active = { stop: new AbortController(), completion: Promise.withResolvers() };
    return session.active;
  }

  async commitTurn(session: AcpSession, userMessage: AcpUserMessage, assistantText: string): Promise<void> {
    const content = assistantText.trim();
    session.history.push(userMessage);
    if (content) session.history.push({ role: "assistant", content });
    await save(session);
  }

  finish(session: AcpSession, active: ActivePrompt): void {
    if (session.active !== active) return;
    session.active = undefined;
    active.completion.resolve();
  }

  cancel(sessionId: string): void {
    this.#sessions.get(sessionId)?.active?.stop.abort();
  }

  /** Deletes the session with all its files. */
  close(sessionId: string): Promise<void> {
    const isOpen = this.#sessions.has(sessionId);
    return this.#end(sessionId, async () => {
      // Ids without a record are ignored, because they may belong to conversations of the desktop program.
      if (isOpen || (await this.#storedHistory(sessionId))) await this.#content.disposeSession(sessionId);
    });
  }

  /** Ends the sessions of a closed connection, except for those that another connection has open too. */
  leave(connection: object): Promise<void> {
    const sessions = [...this.#sessions.values()];
    return this.#endEach(
      sessions.filter(({ connections }) => connections.delete(connection) && !connections.size),
    );
  }

  /** Ends all sessions. Also waits for those that were already ending. */
  async endAll(): Promise<void> {
    await this.#endEach([...this.#sessions.values()]);
    await Promise.allSettled(this.#endings.values());
  }

  async #endEach(sessions: AcpSession[]): Promise<void> {
    const warn = (error: unknown) => log("acp", "A session could not be ended:", error);
    await Promise.all(sessions.map(({ sessionId }) => this.#end(sessionId).catch(warn)));
  }

  #end(sessionId: string, afterwards?: () => Promise<void>): Promise<void> {
    const session = this.#sessions.get(sessionId);
    const earlier = this.#endings.get(sessionId);
    this.cancel(sessionId);
    this.#sessions.delete(sessionId);
    const end = async () => {
      await earlier?.catch(() => {});
      await session?.active?.completion.promise;
      if (session) await this.#endWork(sessionId);
      await afterwards?.();
    };
    const ending = end().finally(() => {
      if (this.#endings.get(sessionId) === ending) this.#endings.delete(sessionId);
    });
    this.#endings.set(sessionId, ending);
    return ending;
  }

  #open(setup: AcpSessionSetup, history: AcpMessage[]): AcpSession {
    const record = new AtomicJsonFileWriter(this.#content.recordPath(setup.sessionId));
    const session = { ...setup, history, record, connections: new Set<object>() };
    this.#sessions.set(setup.sessionId, session);
    return session;
  }

  async #storedHistory(sessionId: string): Promise<AcpMessage[] | undefined> {
    const record = await readJsonFile(this.#content.recordPath(sessionId)).catch(() => undefined);
    const isValid = isRecord(record) && record.version === RECORD_VERSION && record.sessionId === sessionId;
    return isValid && Array.isArray(record.history) ? record.history : undefined;
  }
}

function save({ record, sessionId, cwd, history }: AcpSession): Promise<void> {
  return record.write({ version: RECORD_VERSION, sessionId, cwd, history });
}
