import { createHtmlPreviewSession, PREVIEW_HOST_NAME } from "../../../shared/api/files.ts";
import type { AnswerOf, ApiEnvelope } from "../../../shared/api/route.ts";
import { apiHeaders, getApiBase, getApiBaseAs } from "../api/localApi.ts";

const FAILURE = "Failed to create HTML preview";

/** Gives an address at which an HTML file shows together with the files beside it. */
export async function createHtmlPreviewUrl(path: string): Promise<string> {
  const response = await fetch(getApiBase() + createHtmlPreviewSession.path, {
    method: createHtmlPreviewSession.method,
    headers: apiHeaders(),
    body: JSON.stringify({ path }),
  });
  const text = await response.text();
  if (!response.ok) throw new Error(`${FAILURE} (HTTP ${response.status}): ${summaryOf(text)}`);
  const envelope = parse(text);
  if (envelope.success !== true) throw new Error(envelope.error?.message || FAILURE);
  if (!envelope.data?.urlPath) throw new Error(FAILURE);
  return getApiBaseAs(PREVIEW_HOST_NAME) + envelope.data.urlPath;
}

function parse(text: string): ApiEnvelope<AnswerOf<typeof createHtmlPreviewSession>> {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`${FAILURE}: ${summaryOf(text)}`);
  }
}

function summaryOf(body: string): string {
  const words = body.replace(/<[^>]*>/g, " ").replace(/\s+/g, " ");
  return words.trim().slice(0, 160);
}
