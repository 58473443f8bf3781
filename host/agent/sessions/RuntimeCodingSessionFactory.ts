import type { RuntimeSettings } from "../../../runtime/resources/RuntimeSettings.ts";
import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import type { SessionOptions } from "../../../runtime/sessions/createSession.ts";
import type { SessionStore } from "../../../runtime/sessions/SessionStore.ts";

/** Where a session is kept. */
type SessionPlace =
  | { persistence: "in-memory" }
  /** Goes on with this session. */
  | { sessionFile: string }
  /** Begins a session in the folder, or goes on with its newest one. */
  | { sessionDir: string; resumeLatest?: boolean };

export interface RuntimeCodingSessionOptions extends Omit<SessionOptions, "store" | "shellPath"> {
  conversationId: string;
  /** Where the session's tools work. */
  cwd: string;
  place: SessionPlace;
}

export interface RuntimeCodingSessionFactory {
  create(options: RuntimeCodingSessionOptions): Promise<AgentSession>;
}

export class DefaultRuntimeCodingSessionFactory implements RuntimeCodingSessionFactory {
  readonly #settings: RuntimeSettings;

  constructor(settings: RuntimeSettings) {
    this.#settings = settings;
  }

  async create(options: RuntimeCodingSessionOptions): Promise<AgentSession> {
    // The program starts without the agent runtime.
    const [{ createSession }, { SessionStore }] = await Promise.all([
      import("../../../runtime/sessions/createSession.ts"),
      import("../../../runtime/sessions/SessionStore.ts"),
    ]);
    const [store, shellPath] = await Promise.all([
      openStore(SessionStore, options),
      this.#settings.shellPath(),
    ]);
    return createSession({ ...options, store, shellPath });
  }
}

function openStore(
  store: typeof SessionStore,
  { cwd, place }: RuntimeCodingSessionOptions,
): SessionStore | Promise<SessionStore> {
  if ("sessionFile" in place) return store.open(place.sessionFile, cwd);
  if ("persistence" in place) return store.inMemory(cwd);
  return place.resumeLatest
    ? store.continueLatest(cwd, place.sessionDir)
    : store.create(cwd, place.sessionDir);
}
