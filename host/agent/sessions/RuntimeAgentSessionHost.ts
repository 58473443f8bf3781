import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import type {
  RuntimeCodingSessionFactory,
  RuntimeCodingSessionOptions,
} from "./RuntimeCodingSessionFactory.ts";

const IDLE_TIMEOUT_MS = 600_000;

interface ManagedRuntimeSession {
  session: AgentSession;
  descriptor: string;
  unsubscribe(): void;
  idleTimer?: NodeJS.Timeout | undefined;
}

/** Holds the open agent session of each conversation: while a turn runs, and afterwards until it is released. */
export class RuntimeAgentSessionHost {
  readonly #factory: RuntimeCodingSessionFactory;
  readonly #idleTimeoutMs: number;
  readonly #sessions = new Map<string, ManagedRuntimeSession>();
  readonly #starting = new Map<string, { descriptor: string; created: Promise<AgentSession> }>();

  constructor(factory: RuntimeCodingSessionFactory, idleTimeoutMs = IDLE_TIMEOUT_MS) {
    this.#factory = factory;
    this.#idleTimeoutMs = idleTimeoutMs;
  }

  /** Opens a conversation's session. If it is open already, it keeps its model, tools and instructions. */
  async acquire(options: RuntimeCodingSessionOptions): Promise<AgentSession> {
    const { conversationId } = options;
    const descriptor = descriptorOf(options);
    const known = this.#sessions.get(conversationId) ?? this.#starting.get(conversationId);
    if (known && known.descriptor !== descriptor) {
      throw new Error(`Agent session ${conversationId} is already active with different session options`);
    }
    if (known && "created" in known) return known.created;
    if (known) {
      this.#cancelIdleRelease(known);
      return known.session;
    }
    const created = this.#create(options, descriptor);
    this.#starting.set(conversationId, { descriptor, created });
    try {
      return await created;
    } finally {
      this.#starting.delete(conversationId);
    }
  }

  get(conversationId: string): AgentSession | undefined {
    return this.#sessions.get(conversationId)?.session;
  }

  /** Ends a conversation's session. Returns false if there is none, or if it is busy and `abort` is not set. */
  async release(conversationId: string, { abort = false } = {}): Promise<boolean> {
    const managed = this.#sessions.get(conversationId);
    if (!managed || (!managed.session.isIdle && !abort)) return false;
    if (!managed.session.isIdle) await managed.session.abort();
    // Another call may have released the session during the wait.
    if (this.#sessions.get(conversationId) !== managed) return false;
    this.#sessions.delete(conversationId);
    this.#cancelIdleRelease(managed);
    managed.unsubscribe();
    await managed.session.dispose();
    return true;
  }

  async shutdown(): Promise<void> {
    await Promise.all([...this.#sessions.keys()].map((id) => this.release(id, { abort: true })));
  }

  async #create(options: RuntimeCodingSessionOptions, descriptor: string): Promise<AgentSession> {
    const { conversationId } = options;
    const session = await this.#factory.create(options);
    const managed: ManagedRuntimeSession = {
      session,
      descriptor,
      unsubscribe: session.subscribe(() => this.#scheduleIdleRelease(conversationId, managed)),
    };
    this.#sessions.set(conversationId, managed);
    this.#scheduleIdleRelease(conversationId, managed);
    return session;
  }

  #scheduleIdleRelease(conversationId: string, managed: ManagedRuntimeSession): void {
    this.#cancelIdleRelease(managed);
    if (this.#idleTimeoutMs <= 0 || !managed.session.isIdle) return;
    managed.idleTimer = setTimeout(() => {
      this.release(conversationId).catch(() => {});
    }, this.#idleTimeoutMs).unref();
  }

  #cancelIdleRelease(managed: ManagedRuntimeSession): void {
    clearTimeout(managed.idleTimer);
    managed.idleTimer = undefined;
  }
}

/** Two requests for a conversation's session mean the same session if these texts are equal. */
function descriptorOf({ cwd, place }: RuntimeCodingSessionOptions): string {
  return JSON.stringify([cwd, place]);
}
