import { type ChatRunInput, startChatRun } from "../../../shared/api/chat.ts";
import { apiHeaders, getApiBase } from "../../shell/api/localApi.ts";
import { ConnectionLostError } from "./ConnectionLostError.ts";

const MAX_DETAIL_CHARACTERS = 500;

/** By conversation. */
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
 * A browser opens six connections to one host name at most, and a run holds one as long as it lasts. So each
 * conversation has a name of its own: all names below "localhost" lead to the host.
 */
function streamBase(conversationId: string): string {
  const number = hostNumbers.get(conversationId) ?? hostNumbers.size;
  hostNumbers.set(conversationId, number);
  return getApiBase().replace("//127.0.0.1:", `//r${number}.localhost:`);
}
