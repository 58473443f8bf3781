import { type ChatRunInput, startChatRun } from "../../../shared/api/chat.ts";
import { apiHeaders, getApiBaseAs } from "../../shell/api/localApi.ts";
import { ConnectionLostError } from "./ConnectionLostError.ts";

const MAX_DETAIL_CHARACTERS = 500;

/**
 * By conversation id: the number in the host name to which the page sends its runs, such as `r0.localhost`. Each
 * conversation has a host name of its own.
 */
const hostNumbers = new Map<string, number>();

/** Sends a run input and answers with the run's event stream. */
export async function postAgUiRun(
  payload: ChatRunInput,
  signal?: AbortSignal,
): Promise<ReadableStream<Uint8Array>> {
  const response = await fetch(streamBase(payload.threadId) + startChatRun.path, {
    method: startChatRun.method,
    headers: { ...apiHeaders(), Accept: "text/event-stream" },
    body: JSON.stringify(payload),
    signal,
  }).catch((error) => {
    throw new ConnectionLostError(error);
  });
  if (!response.ok) {
    const detail = await response.text().catch(() => "");
    throw new Error(`Backend error ${response.status}: ${detail.slice(0, MAX_DETAIL_CHARACTERS)}`);
  }
  if (response.headers.get("content-type")?.includes("application/json")) {
    const envelope = await response.json();
    throw new Error(
      envelope.success
        ? `Backend returned JSON but expected ${payload.resume ? "resumed " : ""}SSE stream`
        : envelope.error?.message || "Failed to start chat run",
    );
  }
  if (!response.body) throw new ConnectionLostError();
  return response.body;
}

/**
 * Each conversation's runs use a host name of their own, such as `r0.localhost`: a run holds a connection for as long
 * as it lasts, and a browser opens only six to one host name.
 */
function streamBase(conversationId: string): string {
  const number = hostNumbers.get(conversationId) ?? hostNumbers.size;
  hostNumbers.set(conversationId, number);
  return getApiBaseAs(`r${number}`);
}
