import type { ReadStream } from "node:fs";
import type { ServerResponse } from "node:http";

/**
 * Sends a file as the answer's body, once the caller has set status and headers. If the file cannot be read, the answer
 * becomes an error.
 */
export function pipeFileStream(file: ReadStream, response: ServerResponse): void {
  response.on("close", () => file.destroy());
  file.on("error", (error: NodeJS.ErrnoException) => {
    if (response.headersSent) {
      response.destroy();
      return;
    }
    response.removeHeader("Content-Length");
    response.removeHeader("Content-Range");
    response.setHeader("Content-Type", "text/plain; charset=utf-8");
    response.statusCode = statusOf(error);
    response.end(error.message);
  });
  file.pipe(response);
}

export function statusOf({ code = "" }: NodeJS.ErrnoException): 404 | 500 {
  return code === "ENOENT" || code === "ENOTDIR" ? 404 : 500;
}
