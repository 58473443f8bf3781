import { ConnectionLostError } from "./ConnectionLostError.ts";

/** The data of each server-sent event, which the host writes on one line. Aborting the signal ends the stream. */
export async function* readSseStream(
  body: ReadableStream<Uint8Array>,
  signal?: AbortSignal,
): AsyncGenerator<string> {
  const reader = body.getReader();
  const cancel = () => void reader.cancel().catch(() => {});
  signal?.addEventListener("abort", cancel);
  const decoder = new TextDecoder();
  let unfinished = "";
  let data: string | undefined;
  try {
    for (let ended = false; !ended; ) {
      const { done, value } = await reader.read().catch((error) => {
        throw new ConnectionLostError(error);
      });
      if (signal?.aborted) return;
      ended = done;
      const lines = decoder.decode(value, { stream: !done }).split("\n");
      lines[0] = unfinished + lines[0];
      // The last event may lack the empty line that ends it.
      if (done) lines.push("");
      else unfinished = lines.pop() ?? "";
      for (const line of lines) {
        if (line.startsWith("data: ")) {
          data = line.slice("data: ".length);
        } else if (line === "" && data !== undefined) {
          yield data;
          data = undefined;
        }
      }
    }
  } finally {
    signal?.removeEventListener("abort", cancel);
    cancel();
  }
}
