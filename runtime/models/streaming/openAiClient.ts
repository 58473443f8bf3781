import type { OpenAI } from "openai";
import { MODEL_REQUEST_POLICY, type ModelCall } from "./streamFunction.ts";

/**
 * OpenAI's client library, for both of its formats, set up for the server of this model. Settings that only OpenAI
 * knows are left out.
 */
export async function openAiClient(
  { model, options, fetch }: ModelCall,
  { place = "", headers = {} }: { place?: string; headers?: Record<string, string> } = {},
): Promise<OpenAI> {
  const { default: Client } = await import("openai");
  const { apiKey } = options;
  return new Client({
    ...MODEL_REQUEST_POLICY,
    apiKey: apiKey || "none",
    // Without a key, no `Authorization` header is sent: servers on the user's own machine often need none.
    defaultHeaders: apiKey ? headers : { ...headers, Authorization: null },
    organization: null,
    project: null,
    baseURL: model.baseUrl + place,
    fetch,
  });
}
