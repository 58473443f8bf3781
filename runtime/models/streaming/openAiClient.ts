import type { OpenAI } from "openai";
import { MODEL_REQUEST_POLICY, type ModelCall } from "./streamFunction.ts";

/** The vendor's client for both formats, sent to the model's own server with nothing that only the vendor knows. */
export async function openAiClient(
  { model, options, fetch }: ModelCall,
  { place = "", headers = {} }: { place?: string; headers?: Record<string, string> } = {},
): Promise<OpenAI> {
  const { default: Client } = await import("openai");
  const { keyHeader } = model.compat ?? {};
  const { apiKey } = options;
  const [address = "", query] = model.baseUrl.split("?");
  return new Client({
    ...MODEL_REQUEST_POLICY,
    apiKey: apiKey || "none",
    defaultHeaders: {
      ...headers,
      // Servers on the user's own machine often know no keys.
      ...((!apiKey || keyHeader) && { Authorization: null }),
      ...(apiKey && keyHeader && { [keyHeader]: apiKey }),
    },
    defaultQuery: Object.fromEntries(new URLSearchParams(query)),
    organization: null,
    project: null,
    baseURL: address + place,
    fetch,
  });
}
