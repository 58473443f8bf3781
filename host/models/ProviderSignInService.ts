import type { ModelRegistry } from "../../runtime/models/ModelRegistry.ts";
import type { SignInPrompt } from "../../runtime/models/types.ts";
import {
  type ProviderAuthStatus,
  SIGN_IN_EVENT,
  type SignInEvent,
  type SignInProgress,
} from "../../shared/api/models.ts";
import { Failure } from "../../shared/failures/Failure.ts";

/** Opens an address in the user's browser; false when no browser was found. */
export type OpenAddress = (url: string) => Promise<boolean>;

export interface ProviderSignInOptions {
  models: ModelRegistry;
  publish(event: string, data: unknown): void;
  /** Undefined where there is no desktop, and so no browser to open. */
  openAddress: OpenAddress | undefined;
}

/** Signs the user in to the providers that have a browser sign-in, and out again. */
export class ProviderSignInService {
  readonly #options: ProviderSignInOptions;

  constructor(options: ProviderSignInOptions) {
    this.#options = options;
  }

  async getProviderAuthStatus(providerId: string): Promise<ProviderAuthStatus> {
    return { authenticated: await this.#options.models.isSignedIn(providerId) };
  }

  async loginProvider(providerId: string): Promise<ProviderAuthStatus> {
    const { models, publish, openAddress } = this.#options;
    if (!openAddress) throw new Failure("models.signInNeedsDesktop");
    if (!models.provider(providerId)?.oauth) throw new Failure("models.noBrowserSignIn");
    const open = async (address: string) => {
      const isOpen = await openAddress(address).catch(() => false);
      if (!isOpen) unopened.reject(new Failure("models.browserNotOpened"));
    };
    const unopened = Promise.withResolvers<never>();
    const signedIn = models.signIn(providerId, {
      prompt: answerPrompt,
      notify(event) {
        publish(SIGN_IN_EVENT, { providerId, event } satisfies SignInProgress);
        const address = addressIn(event);
        if (address) void open(address);
      },
    });
    // Fails at once if the browser does not open: otherwise the user would wait for a page that never comes.
    await Promise.race([signedIn, unopened.promise]);
    return this.getProviderAuthStatus(providerId);
  }

  async logoutProvider(providerId: string): Promise<ProviderAuthStatus> {
    await this.#options.models.signOut(providerId);
    return this.getProviderAuthStatus(providerId);
  }
}

async function answerPrompt(request: SignInPrompt): Promise<string> {
  if (request.type === "select") return request.options[0]?.id ?? "";
  if (request.type !== "manual_code") {
    throw new Error(`Tavo 暂不支持此授权步骤：${(request as { type: string }).type}`);
  }
  // The provider would also accept a code that the user copies from his browser, but the program has no field for it.
  // So this waits until the sign-in in the browser is over.
  const { signal } = request;
  if (!signal.aborted) {
    await new Promise((resolve) => signal.addEventListener("abort", resolve, { once: true }));
  }
  throw new Error("浏览器授权已完成");
}

function addressIn(event: SignInEvent): string | undefined {
  if (event.type === "auth_url") return event.url;
  return event.type === "device_code" ? event.verificationUri : undefined;
}
