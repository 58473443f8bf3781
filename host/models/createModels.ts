/*
 * Puts together what the host needs for models: credentials, registries, provider files, routes
 * and commands. The credential store is opened first because the built-in registry is made with
 * it; sign-in, catalogue and routes then share that one registry. `StoredProviders` and
 * `ProviderDefinitionFile` share the secret store, which lets the keys in `models.json` be traced
 * back to a provider of the settings. The commands take a provider id and run within `failingAs`,
 * each with its error code.
 */
import { join } from "node:path";
import { ImageModelRegistry } from "../../runtime/models/ImageModelRegistry.ts";
import { ModelRegistry } from "../../runtime/models/ModelRegistry.ts";
import type { CredentialStore } from "../../runtime/models/types.ts";
import { failingAs } from "../api/ApiFailure.ts";
import type { CommandHandler } from "../api/CommandRegistry.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { log } from "../log.ts";
import { JsonDocumentStore } from "../storage/JsonDocumentStore.ts";
import { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";
import { ChatGptSignIn, type ChatGptSignInOptions } from "./ChatGptSignIn.ts";
import { migrateRuntimeCredentialsFromSecretStore } from "./migrateRuntimeCredentials.ts";
import { modelRoutes } from "./modelRoutes.ts";
import { ProviderDefinitionFile } from "./ProviderDefinitionFile.ts";
import { type OpenAddress, ProviderSignInService } from "./ProviderSignInService.ts";
import { RuntimeAuthFileCredentialStore } from "./RuntimeAuthFileCredentialStore.ts";
import type { Secrets } from "./Secrets.ts";
import { StoredProviders } from "./StoredProviders.ts";
import { SubscriptionModelCatalog } from "./SubscriptionModelCatalog.ts";

export interface ModelsContext {
  /**
   * Holds `settings.json`, while `auth.json` and `models.json` lie in the agent's directory.
   */
  dataDirectory: string;
  /** Where the agent runtime keeps its files. */
  agentDirectory: string;
  secrets: Secrets;
  version: string;
  /** For every call to a model vendor. */
  fetch: typeof fetch;
  /**
   * Carries the steps of a running sign-in to the page.
   */
  publish(event: string, data: unknown): void;
  /**
   * When undefined, a login fails before it starts; status and logout work all the same.
   */
  openAddress: OpenAddress | undefined;
  /** Lets tests use another sign-in server than the vendor's. */
  signIn?: Omit<ChatGptSignInOptions, "fetch">;
}

/** What the host knows of models, and how it calls them. */
export interface Models extends HostDomain {
  builtin: ModelRegistry;
  credentials: CredentialStore;
  /** The providers that sessions of the agent runtime may use beside the built-in ones. */
  definitions: ProviderDefinitionFile;
  images: ImageModelRegistry;
}

export async function createModels(context: ModelsContext): Promise<Models> {
  const { dataDirectory, agentDirectory, secrets, version, fetch, publish, openAddress } = context;
  // Awaited before the registry is made, so that old credentials have been moved, or the attempt
  // has failed, before anybody asks for one.
  const credentials = await configureRuntimeCredentialStore(secrets, agentDirectory);
  // `fetch` comes after the spread, so the sign-in uses the same one as the other calls to
  // vendors.
  const builtin = ModelRegistry.builtin(credentials, {
    "openai-codex": new ChatGptSignIn({ ...context.signIn, fetch }),
  });
  const signIn = new ProviderSignInService({ models: builtin, publish, openAddress });
  const subscription = new SubscriptionModelCatalog(builtin, fetch, version);
  // Gets the same `secrets` as the definitions below: `forgetKeysOf` looks up the key that is
  // stored here and compares it with those in `models.json`.
  const stored = new StoredProviders(new JsonDocumentStore(), join(dataDirectory, "settings.json"), secrets);
  const definitions = new ProviderDefinitionFile(
    new PrivateJsonFile(join(agentDirectory, "models.json")),
    secrets,
  );
  // Decides what may be deleted when all keys are forgotten. "tavo-relay" is ours by its prefix
  // and "openai" as a built-in provider; an entry "theirs" is neither and keeps its key.
  const isOurEntry = (id: string) => id.startsWith("tavo-") || builtin.provider(id) !== undefined;

  // Makes a handler from a function of the provider id. A missing id becomes "", which
  // `tavo_provider_forget_keys` takes as a request for all providers.
  const command =
    (code: string, run: (providerId: string) => Promise<unknown>): CommandHandler =>
    ({ providerId }) =>
      failingAs(code, () => run(String(providerId ?? "")));
  return {
    builtin,
    credentials,
    definitions,
    images: new ImageModelRegistry(fetch),
    routes: modelRoutes(builtin, fetch, stored),
    commands: {
      tavo_provider_auth_status: command("TAVO_AUTH_ERROR", (id) => signIn.getProviderAuthStatus(id)),
      tavo_provider_auth_login: command("TAVO_AUTH_ERROR", (id) => signIn.loginProvider(id)),
      tavo_provider_auth_logout: command("TAVO_AUTH_ERROR", (id) => signIn.logoutProvider(id)),
      tavo_provider_forget_keys: command("TAVO_AUTH_ERROR", async (id) => {
        // With an id, just the keys in and beside `models.json` that came from this provider go.
        // Sign-ins in `auth.json` stay.
        if (id) await definitions.forgetKeysOf(id);
        else {
          await definitions.forgetAllKeys(isOurEntry);
          // `auth.json` may hold entries of others too, so the same test applies as for
          // `models.json`.
          const kept = (await credentials.list()).filter(({ providerId }) => isOurEntry(providerId));
          for (const { providerId } of kept) await credentials.delete(providerId);
        }
        // Also the answer when there was nothing to forget, so the command can be repeated.
        return { ok: true };
      }),
      tavo_provider_fetch_models: command("TAVO_MODEL_FETCH_ERROR", (id) =>
        subscription.fetchProviderModelCatalog(id),
      ),
    },
  };
}

/** Opens `auth.json`. Credentials that older releases kept in the secret store are moved into it first. */
export async function configureRuntimeCredentialStore(
  secrets: Secrets,
  agentDirectory: string,
): Promise<CredentialStore> {
  const file = new PrivateJsonFile(join(agentDirectory, "auth.json"));
  try {
    // Finished before the store is handed out, so its first reader finds the moved credentials.
    await migrateRuntimeCredentialsFromSecretStore(secrets, file);
  } catch (error) {
    // The credentials are still in the secret store, and the next start tries again.
    log("models", "Failed to move old credentials into auth.json:", error);
  }
  return new RuntimeAuthFileCredentialStore(file);
}
