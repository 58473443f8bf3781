import { createHash, randomBytes } from "node:crypto";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { failedWith } from "../../runtime/models/streaming/failures.ts";
import type { LLMError, OAuthCredential, OAuthMethod, SignInCallbacks } from "../../runtime/models/types.ts";
import { Failure } from "../../shared/failures/Failure.ts";
import { createServer } from "../api/nodeHttp.ts";

export interface ChatGptSignInOptions {
  fetch: typeof fetch;
  issuer?: string;
  /** The public name under which the vendor knows programs that use a subscription. It is no secret. */
  clientId?: string;
  /** The vendor sends the browser back to this port only. */
  port?: number;
}

const TIME_LIMIT_MS = 10 * 60_000;
const TOKEN_TIMEOUT_MS = 30_000;
const SCOPE = "openid profile email offline_access";

/** Signs in with a ChatGPT account: in the browser, or with a code typed on the vendor's page. */
export class ChatGptSignIn implements OAuthMethod {
  readonly #fetch: typeof fetch;
  readonly #issuer: string;
  readonly #clientId: string;
  readonly #port: number;
  #abort = new AbortController();
  #running: Promise<unknown> = Promise.resolve();

  constructor(options: ChatGptSignInOptions) {
    this.#fetch = options.fetch;
    this.#issuer = options.issuer ?? "https://auth.openai.com";
    this.#clientId = options.clientId ?? "app_EMoamEEZ73f0CkXaXp7hrann";
    this.#port = options.port ?? 1455;
  }

  signIn(callbacks: SignInCallbacks): Promise<OAuthCredential> {
    // Ends an earlier try. If its browser page was closed, it would otherwise hold the port until its time is up.
    this.#abort.abort(new Error("A newer sign-in has begun"));
    this.#abort = new AbortController();
    const signal = AbortSignal.any([this.#abort.signal, AbortSignal.timeout(TIME_LIMIT_MS)]);
    const signIn = this.#running.then(() => this.#signIn(callbacks, signal));
    this.#running = signIn.catch(() => {});
    return signIn;
  }

  async #signIn(callbacks: SignInCallbacks, signal: AbortSignal): Promise<OAuthCredential> {
    const server = await listen(this.#port);
    try {
      const options = [
        ...(server ? [{ id: "browser", label: "Browser" }] : []),
        { id: "device_code", label: "Code" },
      ];
      const way = await callbacks.prompt({ type: "select", message: "How do you want to sign in?", options });
      // Instead of choosing a way, the user may have begun another sign-in. Waiting for the browser would not notice
      // that, since the signal has fired already.
      signal.throwIfAborted();
      return server && way === "browser"
        ? await this.#signInWithBrowser(server, callbacks, signal)
        : await this.#signInWithCode(callbacks, signal);
    } finally {
      server?.close();
      server?.closeAllConnections();
    }
  }

  refresh({ refreshToken }: OAuthCredential): Promise<OAuthCredential> {
    return this.#requestTokens(
      { grant_type: "refresh_token", refresh_token: refreshToken, scope: SCOPE },
      refreshToken,
    );
  }

  async #signInWithBrowser(
    server: Server,
    { notify, prompt }: SignInCallbacks,
    signal: AbortSignal,
  ): Promise<OAuthCredential> {
    const verifier = randomBytes(32).toString("base64url");
    const state = randomBytes(16).toString("base64url");
    const redirectUri = `http://localhost:${(server.address() as AddressInfo).port}/auth/callback`;
    const query = new URLSearchParams({
      response_type: "code",
      client_id: this.#clientId,
      redirect_uri: redirectUri,
      scope: SCOPE,
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
      state,
      id_token_add_organizations: "true",
      codex_cli_simplified_flow: "true",
      originator: "tavoagent",
    });
    const done = new AbortController();
    const fromBrowser = codeFromBrowser(server, state, signal);
    // If the prompt fails, because nobody can type a code here, only the browser's answer counts.
    const typed = prompt({ type: "manual_code", message: "Paste the code", signal: done.signal }).catch(
      () => fromBrowser,
    );
    notify({ type: "auth_url", url: `${this.#issuer}/oauth/authorize?${query}` });
    try {
      const code = await Promise.race([fromBrowser, typed]);
      return await this.#exchange(code, verifier, redirectUri);
    } finally {
      done.abort();
    }
  }

  async #signInWithCode({ notify }: SignInCallbacks, signal: AbortSignal): Promise<OAuthCredential> {
    const request = (step: string, body: object) =>
      this.#fetch(`${this.#issuer}/api/accounts/deviceauth/${step}`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
        signal,
      });
    const started = await request("usercode", { client_id: this.#clientId });
    if (!started.ok) throw unavailable(started);
    const { device_auth_id, user_code, interval } = (await started.json()) as Record<string, string>;
    notify({
      type: "device_code",
      verificationUri: `${this.#issuer}/codex/device`,
      userCode: user_code ?? "",
    });
    for (;;) {
      await wait((Number(interval) || 5) * 1000, undefined, { signal });
      const answer = await request("token", { device_auth_id, user_code });
      if (answer.ok) {
        const { authorization_code, code_verifier } = (await answer.json()) as Record<string, string>;
        return this.#exchange(
          authorization_code ?? "",
          code_verifier ?? "",
          `${this.#issuer}/deviceauth/callback`,
        );
      }
      // 403 and 404 only mean that the user has not typed in the code yet.
      if (answer.status !== 403 && answer.status !== 404) {
        throw unavailable(answer);
      }
    }
  }

  #exchange(code: string, verifier: string, redirectUri: string): Promise<OAuthCredential> {
    return this.#requestTokens({
      grant_type: "authorization_code",
      code,
      code_verifier: verifier,
      redirect_uri: redirectUri,
    });
  }

  async #requestTokens(form: Record<string, string>, currentRefreshToken = ""): Promise<OAuthCredential> {
    const answer = await this.#fetch(`${this.#issuer}/oauth/token`, {
      method: "POST",
      body: new URLSearchParams({ ...form, client_id: this.#clientId }),
      signal: AbortSignal.timeout(TOKEN_TIMEOUT_MS),
    });
    if (!answer.ok) {
      // The user is told to sign in again only if the vendor has refused. It would not help if the vendor is busy or
      // out of order.
      const isRefused = answer.status === 400 || answer.status === 401;
      throw isRefused ? new Failure("models.signInNeeded") : unavailable(answer);
    }
    const tokens = (await answer.json()) as {
      access_token: string;
      refresh_token?: string;
      expires_in?: number;
    };
    return {
      type: "oauth",
      accessToken: tokens.access_token,
      refreshToken: tokens.refresh_token ?? currentRefreshToken,
      expiresAt: Date.now() + (tokens.expires_in ?? 3600) * 1000,
    };
  }
}

/** The error for a vendor that is busy or out of order. It is marked as worth another try. */
function unavailable({ status }: Response): LLMError {
  const failure = new Failure("models.signInUnavailable", { status });
  return failedWith(failure, { code: "network_error", retryable: true });
}

/** Undefined when another program holds the port. */
async function listen(port: number): Promise<Server | undefined> {
  const server = createServer();
  return new Promise((resolve) => {
    server.once("error", () => resolve(undefined));
    server.listen(port, "127.0.0.1", () => resolve(server));
  });
}

/** Texts of the page to which the vendor sends the browser back, in the browser's language. */
const endTexts = {
  zh: { done: "授权完成，可以关闭此页面。", notDone: "授权未完成。" },
  en: { done: "You are signed in. This page can be closed.", notDone: "The sign-in was not completed." },
};

/** Waits until the vendor sends the browser back with a code. */
function codeFromBrowser(server: Server, state: string, signal: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
    server.on("request", (request, response) => {
      const { pathname, searchParams } = new URL(request.url ?? "/", "http://localhost");
      const code = searchParams.get("code");
      const texts = /^\s*zh\b/i.test(request.headers["accept-language"] ?? "") ? endTexts.zh : endTexts.en;
      // Any web page can send the browser to this address, but only the vendor knows `state`.
      const isOurs = pathname === "/auth/callback" && searchParams.get("state") === state;
      response.writeHead(isOurs ? 200 : 404, {
        "content-type": "text/html; charset=utf-8",
        connection: "close",
      });
      response.end(`<p>${isOurs && code ? texts.done : texts.notDone}</p>`);
      if (isOurs && code) resolve(code);
      else if (isOurs) {
        const reason = searchParams.get("error_description");
        reject(reason ? new Error(reason) : new Failure("models.signInUnfinished"));
      }
    });
  });
}
