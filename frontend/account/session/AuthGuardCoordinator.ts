import { createLogger } from "../../shell/logging/logger.ts";
import type { AuthCheckResult } from "./AuthResponsePolicy.ts";

const log = createLogger("AuthGuard");

const NAVIGATION_RESULT_TTL_MS = 60_000;

interface GuardedSession {
  isLoggedIn(): boolean;
  checkAuth(): Promise<AuthCheckResult>;
  /** Signs the user out. */
  onKicked(message: string): void;
  now(): number;
}

/** Finds out when the service has ended a sign-in. A service that cannot be asked never signs anybody out. */
export class AuthGuardCoordinator {
  readonly #session: GuardedSession;
  #active = false;
  /**
   * How often `stop` was called. If that happens while the service is being asked about the sign-in, its answer is
   * ignored.
   */
  #generation = 0;
  #inFlight: Promise<boolean> | undefined;
  #lastCheckAt = 0;
  #lastResult: boolean | undefined;

  constructor(session: GuardedSession) {
    this.#session = session;
  }

  start(): void {
    this.#active = true;
    this.#lastResult = undefined;
    void this.check(true);
  }

  stop(): void {
    this.#active = false;
    this.#generation++;
    this.#inFlight = undefined;
    this.#lastResult = undefined;
  }

  onNavigate(): void {
    void this.check();
  }

  /** Whether the sign-in is known to be valid. Without `force`, an answer of the last minute still counts. */
  check(force = false): Promise<boolean> {
    if (!this.#active || !this.#session.isLoggedIn()) return Promise.resolve(false);
    if (this.#inFlight) return this.#inFlight;
    const isRecent = this.#session.now() - this.#lastCheckAt < NAVIGATION_RESULT_TTL_MS;
    if (!force && isRecent && this.#lastResult !== undefined) return Promise.resolve(this.#lastResult);
    this.#inFlight = this.#ask(this.#generation);
    return this.#inFlight;
  }

  async #ask(generation: number): Promise<boolean> {
    const result = await this.#session.checkAuth();
    if (generation !== this.#generation) return false;
    this.#inFlight = undefined;
    this.#lastCheckAt = this.#session.now();
    this.#lastResult = result.valid;
    if (result.valid) return true;
    if (result.reason === "kicked") {
      this.stop();
      this.#session.onKicked(result.message);
    } else {
      log.warn("鉴权检查未通过:", { reason: result.reason, message: result.message });
    }
    return false;
  }
}
