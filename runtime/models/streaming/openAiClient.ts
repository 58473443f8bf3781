import type { OpenAI } from "openai";
import { MODEL_REQUEST_POLICY, type ModelCall } from "./streamFunction.ts";

/** The vendor's client for both formats, sent to the model's own server with nothing that only the vendor knows. */
export async function openAiClient(
  { model, options, fetch }: ModelCall,
  { place = "", headers = {} }: { place?: string; headers?: Record<string, string> } = {},
): Promise<OpenAI> {
  const { default: Client } = await import("openai");
  const { apiKey } = options;
  return new Client({
    ...MODEL_REQUEST_POLICY,
    apiKey: apiKey || "none",
    // Servers on the user's own machine often know no keys.
    defaultHeaders: apiKey ? headers : { ...headers, Authorization: null },
    organization: null,
    project: null,
    baseURL: model.baseUrl + place,
    fetch,
  });
}
