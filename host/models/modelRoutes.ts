/*
 * Registers the routes for a single model call and for adding and changing stored providers. A
 * model call is checked first, then run by `runtimeStatelessText` with a signal tied to the page's
 * connection, and its errors are translated on the way back. The provider routes hand their
 * members to `StoredProviders`, which keeps the key apart from the record.
 */
import type { FastifyInstance } from "fastify";
import type { ModelRegistry } from "../../runtime/models/ModelRegistry.ts";
import { LLMError } from "../../runtime/models/types.ts";
import * as modelApi from "../../shared/api/models.ts";
import { recordsIn } from "../../shared/looseValues.ts";
import { ApiFailure, failingAs } from "../api/ApiFailure.ts";
import { handle } from "../api/handle.ts";
import { runtimeStatelessText } from "./runtimeStatelessText.ts";
import type { StoredProviders } from "./StoredProviders.ts";

/**
 * Fixed for these calls: a temperature in the request is not read.
 */
const TEMPERATURE = 0.3;
const FAILED = "LLM_CALL_FAILED";

export function modelRoutes(
  builtin: ModelRegistry,
  fetch: typeof globalThis.fetch,
  providers: StoredProviders,
) {
  return (api: FastifyInstance): void => {
    handle(api, modelApi.callModel, async (input, _, reply) => {
      const { provider, apiKey, model, system, messages, maxTokens } = input;
      const { baseUrl, apiFormat } = (provider ?? {}) as { baseUrl?: string; apiFormat?: string };
      if (!baseUrl || !model)
        throw new ApiFailure("INVALID_PARAMS", "provider.baseUrl and model are required");
      // Other roles are dropped. A system prompt has its own member, `system`, and is not taken
      // from the messages.
      const dialogue = recordsIn(messages).filter(({ role }) => role === "user" || role === "assistant");
      // An empty string passes as content; just a missing or null one is refused, before the
      // vendor is called.
      if (dialogue.some(({ content }) => content === undefined || content === null))
        throw new ApiFailure("INVALID_PARAMS", "Every message needs its content");
      // Ends the model's call when the page stops waiting. The request's own signal would fire too early, as soon as
      // the request has been read.
      const gone = new AbortController();
      // "close" also comes after a complete answer, when there is nothing left to abort.
      reply.raw.once("close", () => gone.abort());
      // A function, so that the call starts inside `failingAs`. A base address ending in "/v1//"
      // becomes "/v1", and a `maxTokens` of 0 or "many" becomes 4096.
      const call = () =>
        runtimeStatelessText(builtin, fetch, {
          baseUrl: String(baseUrl).replace(/\/+$/, ""),
          apiFormat,
          apiKey: apiKey as string | undefined,
          model: String(model),
          system: system as string | undefined,
          messages: dialogue as { role: string; content: string }[],
          maxTokens: Number(maxTokens) || 4096,
          temperature: TEMPERATURE,
          signal: gone.signal,
        });
      // The vendor's own error message goes to the page, which explains it to the user.
      const passOn = (error: unknown) => {
        // A status code means that the vendor has answered, so its message is worth showing.
        // Errors without one go on unchanged to `failingAs`.
        throw error instanceof LLMError && error.statusCode ? new ApiFailure(FAILED, error.message) : error;
      };
      return failingAs(FAILED, () => call().catch(passOn), 400);
    });
    handle(api, modelApi.addStoredProvider, async (members) => {
      // The returned record has its final id but no `apiKey`, which `add` has split off.
      return (await providers.add(members)) as unknown as modelApi.StoredProvider;
    });
    handle(api, modelApi.updateStoredProvider, async ({ id, ...members }) => {
      // The id is taken out of the members, so it selects the record and is not itself changed.
      if (!(await providers.change(String(id), members))) {
        throw new ApiFailure("NOT_FOUND", "Provider not found", 404);
      }
      return { ok: true };
    });
  };
}
