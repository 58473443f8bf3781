/*
 * Opens an agent session on a store chosen by the place that the caller names. The store and the
 * shell path are obtained side by side, then joined with the caller's options to create the
 * session.
 */
import type { RuntimeSettings } from "../../../runtime/resources/RuntimeSettings.ts";
import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import { createSession, type SessionOptions } from "../../../runtime/sessions/createSession.ts";
import { RecentSessions } from "../../../runtime/sessions/RecentSessions.ts";
import { SessionStore } from "../../../runtime/sessions/SessionStore.ts";

/** Where a session is kept. */
type SessionPlace =
  | { persistence: "in-memory" }
  /** Continues the session in this file. */
  | { sessionFile: string }
  /** Begins a session in this folder, or with `resumeLatest` continues the newest one there. */
  | { sessionDir: string; resumeLatest?: boolean };

/**
 * Callers cannot give a store or shell path, because the factory supplies both.
 */
export interface RuntimeCodingSessionOptions extends Omit<SessionOptions, "store" | "shellPath"> {
  conversationId: string;
  /** The folder in which the session's tools work. */
  cwd: string;
  place: SessionPlace;
}

export interface RuntimeCodingSessionFactory {
  create(options: RuntimeCodingSessionOptions): Promise<AgentSession>;
}

export class DefaultRuntimeCodingSessionFactory implements RuntimeCodingSessionFactory {
  readonly #settings: RuntimeSettings;
  /**
   * Shared by all sessions that this factory creates.
   */
  readonly #recent = new RecentSessions();

  constructor(settings: RuntimeSettings) {
    this.#settings = settings;
  }

  async create(options: RuntimeCodingSessionOptions): Promise<AgentSession> {
    const [store, shellPath] = await Promise.all([this.#openStore(options), this.#settings.shellPath()]);
    // The spread comes first so that the factory's two values win over any of the same name.
    return createSession({ ...options, store, shellPath });
  }

  #openStore({ cwd, place }: RuntimeCodingSessionOptions): SessionStore | Promise<SessionStore> {
    // Places are told apart by which key is present, not by its value. What remains has a
    // sessionDir, and without resumeLatest a new session begins there.
    if ("sessionFile" in place) return SessionStore.open(place.sessionFile, cwd);
    if ("persistence" in place) return SessionStore.inMemory(cwd);
    return place.resumeLatest
      ? this.#recent.continueLatest(cwd, place.sessionDir)
      : SessionStore.create(cwd, place.sessionDir);
  }
}
