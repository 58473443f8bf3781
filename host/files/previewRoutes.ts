import { createReadStream } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { createHtmlPreviewSession, PREVIEW_HOST_NAME } from "../../shared/api/files.ts";
import { contentTypeOf } from "../../shared/fileTypes.ts";
import { ApiFailure, failingAs, messageOf } from "../api/ApiFailure.ts";
import { handle } from "../api/handle.ts";
import { addressToken, type TokenCheck } from "../api/requestChecks.ts";
import { type ByteRange, parseByteRange } from "./byteRange.ts";
import { canBeDrawn } from "./canBeDrawn.ts";
import { isServablePreviewFile, mediaTypeOf } from "./contentTypes.ts";
import { HtmlPreviewSessionRegistry } from "./HtmlPreviewSessionRegistry.ts";
import { pipeFileStream, statusOf } from "./pipeFileStream.ts";
import { PREVIEWED_PAGE_SCRIPT } from "./previewedPageScript.ts";

const NO_PREVIEW = "HTML preview session or file not found";

export interface PreviewChecks {
  isToken: TokenCheck;
  isPreviewKey(path: string, key: unknown): Promise<boolean>;
}

/** Serves files as they are, to elements that load an address by themselves, such as pictures and frames. */
export function previewRoutes(
  { isToken, isPreviewKey }: PreviewChecks,
  sessions = new HtmlPreviewSessionRegistry(),
) {
  return (api: FastifyInstance): void => {
    // `fileName` has no meaning for the host. It is in the address because the browser's PDF viewer takes its title
    // from there.
    api.get("/fs/preview/:fileName?", async (request, reply) => {
      const { path, key } = request.query as { path?: unknown; key?: unknown };
      if (!(await isPreviewKey(String(path), key)) && !isToken(addressToken(request))) {
        return refuse(reply, 401, "Unauthorized");
      }
      if (typeof path !== "string" || !isAbsolute(path)) {
        return refuse(reply, 400, "An absolute file path is required");
      }
      return answeringPlainly(reply, () => servePreview(path, request, reply));
    });

    handle(api, createHtmlPreviewSession, async ({ path }) => {
      if (typeof path !== "string" || !isAbsolute(path)) {
        throw new ApiFailure("INVALID_PARAMS", "An absolute HTML file path is required");
      }
      const { id, entryFileName } = await failingAs("FS_ERROR", () => sessions.create(path));
      return { urlPath: `/fs/html-preview/${id}/${encodeURIComponent(entryFileName)}` };
    });

    api.get("/fs/html-preview/:sessionId/*", (request, reply) =>
      answeringPlainly(reply, async () => {
        // Previewed pages have this host name to themselves. On another one they would share their origin with the
        // frames that show PDFs.
        if (request.hostname !== `${PREVIEW_HOST_NAME}.localhost`) return refuse(reply, 404, NO_PREVIEW);
        const { sessionId, "*": relativePath } = request.params as { sessionId: string; "*": string };
        const path = await sessions.resolve(sessionId, relativePath);
        if (path === undefined || !isServablePreviewFile(path)) {
          return refuse(reply, 404, NO_PREVIEW);
        }
        const type = contentTypeOf(path);
        const headers = {
          "Content-Type": type,
          "X-Content-Type-Options": "nosniff",
          "Content-Security-Policy": previewContentSecurityPolicy(request),
        };
        if (/^text\/(?:html|css|javascript)/.test(type)) {
          const bytes = await readFile(path);
          const { withEncodingOf } = await import("./textEncoding.ts");
          return reply
            .headers({ ...headers, "Content-Type": withEncodingOf(bytes, type) })
            .send(
              type.startsWith("text/html")
                ? Buffer.concat([bytes, Buffer.from(PREVIEWED_PAGE_SCRIPT)])
                : bytes,
            );
        }
        const { size } = await stat(path);
        return sendFile(reply, path, whole(size), { ...headers, "Content-Length": size });
      }),
    );
  };
}

async function servePreview(
  path: string,
  request: FastifyRequest,
  reply: FastifyReply,
): Promise<FastifyReply> {
  const info = await stat(path);
  if (!info.isFile()) return refuse(reply, 404, "File not found");
  const { size } = info;
  const type = mediaTypeOf(path);
  // The main page draws SVG pictures itself, and would freeze at one with too many elements.
  if (type === "image/svg+xml" && !canBeDrawn(await readFile(path, "utf8"))) {
    return refuse(reply, 422, "The picture is too large to be drawn");
  }
  const headers = {
    "Content-Type": type,
    "Accept-Ranges": "bytes",
    // An SVG picture can contain a script. Opened in a frame, that could read the token from the picture's own address.
    ...(type === "image/svg+xml" && {
      "X-Content-Type-Options": "nosniff",
      "Content-Security-Policy": "sandbox",
    }),
  };
  const asked = request.headers.range;
  if (asked === undefined) return sendFile(reply, path, whole(size), { ...headers, "Content-Length": size });
  const range = parseByteRange(asked, size);
  if (!range) return reply.status(416).header("Content-Range", `bytes */${size}`).send();
  reply.status(206);
  return sendFile(reply, path, range, {
    ...headers,
    "Content-Length": range.end - range.start + 1,
    "Content-Range": `bytes ${range.start}-${range.end}/${size}`,
  });
}

function whole(size: number): ByteRange {
  return { start: 0, end: size - 1 };
}

/** Sends exactly the announced bytes, even when the file grows meanwhile. */
function sendFile(
  reply: FastifyReply,
  path: string,
  { start, end }: ByteRange,
  headers: Record<string, string | number>,
): FastifyReply {
  reply.hijack();
  const response = reply.raw;
  response.statusCode = reply.statusCode;
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
  if (end < start) response.end();
  else pipeFileStream(createReadStream(path, { start, end }), response);
  return reply;
}

function refuse(reply: FastifyReply, status: number, message: string): FastifyReply {
  return reply.status(status).type("text/plain; charset=utf-8").send(message);
}

/** Answers errors as plain text: elements such as pictures load these addresses, and can't read the API's JSON. */
async function answeringPlainly(
  reply: FastifyReply,
  work: () => Promise<FastifyReply>,
): Promise<FastifyReply> {
  try {
    return await work();
  } catch (error) {
    return refuse(reply, statusOf(error as NodeJS.ErrnoException), messageOf(error));
  }
}

/** A previewed page may run its own scripts and load its own files, but reach no other host. */
function previewContentSecurityPolicy({ protocol, headers }: FastifyRequest): string {
  const origin = headers.host ? `${protocol}://${headers.host}` : "'self'";
  return [
    `default-src ${origin}`,
    `img-src ${origin} data: blob:`,
    `media-src ${origin} blob:`,
    `font-src ${origin} data:`,
    `style-src ${origin} 'unsafe-inline'`,
    `script-src ${origin} 'unsafe-inline'`,
    `connect-src ${origin}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
}
