/*
 * Registers the routes that read, change and watch files. Each request passes through `serve`,
 * which checks its paths and gives failures a code; `change` adds the plain `ok` answer for routes
 * that have nothing to return. Whole-file writes then go through `write`, which queues them by
 * path, and `writeBytes`, which replaces an existing file or makes a new one. The readers, the
 * appender and the watch service are shared by all requests of one registration.
 */
import { copyFile, lstat, mkdir, rm, stat, writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import type { FastifyInstance } from "fastify";
import {
  FileInUseError,
  findWritableFile,
  isMissing,
  renameWhenFree,
  replaceFile,
} from "../../runtime/files/atomicFile.ts";
import { exists } from "../../runtime/files/exists.ts";
import { keepCopy } from "../../runtime/files/keepCopy.ts";
import { readRegularFile, unlessSpecialFile } from "../../runtime/files/regularFiles.ts";
import { inTurn } from "../../runtime/tools/inTurn.ts";
import * as filesApi from "../../shared/api/files.ts";
import type { ApiRoute, Done } from "../../shared/api/route.ts";
import { textOf } from "../../shared/looseValues.ts";
import { ApiFailure, failingAs } from "../api/ApiFailure.ts";
import { handle, type Untrusted } from "../api/handle.ts";
import { anyText } from "../storage/anyText.ts";
import { checkReachable } from "../storage/checkReachable.ts";
import type { FileWatchService } from "./FileWatchService.ts";
import { fileStatInfo } from "./fileStatInfo.ts";
import { readDirectoryPage } from "./readDirectoryPage.ts";
import { TextFileAppender } from "./TextFileAppender.ts";
import { TextFilePreviewReader } from "./TextFilePreviewReader.ts";
import { TextFileTailReader } from "./TextFileTailReader.ts";

const DEFAULT_PREVIEW_BYTES = 512 * 1024;
const DEFAULT_TAIL_LINES = 80;
const MAX_TAIL_LINES = 500;

/** Lets the pages work with files: with any path, and with the rights of the user who runs the host. */
export function fileRoutes(watches: FileWatchService, formerFiles: string) {
  const previews = new TextFilePreviewReader();
  const tails = new TextFileTailReader();
  const appender = new TextFileAppender();

  return (api: FastifyInstance): void => {
    // Registers a route whose work starts only after its paths were checked. The check runs inside
    // `failingAs`, so its failures are handled under the route's code as well.
    const serve = <Input, Answer>(
      route: ApiRoute<Input, Answer>,
      work: (input: Untrusted<Input>) => Promise<Answer>,
      code = "FS_ERROR",
    ) =>
      handle(api, route, (input) =>
        failingAs(code, async () => {
          const { path, from, to }: { path?: unknown; from?: unknown; to?: unknown } = input;
          // Most routes have only some of these fields. The absent ones arrive as undefined, which
          // the check has to let through.
          await Promise.all([path, from, to].map(checkReachable));
          return work(input);
        }),
      );

    const change = <Input>(
      route: ApiRoute<Input, Done>,
      work: (input: Untrusted<Input>) => unknown,
      code?: string,
    ) =>
      serve(
        route,
        async (input) => {
          // Whatever the work returns is dropped, but it must be awaited: otherwise `ok` would be
          // answered before a failure is known.
          await work(input);
          return { ok: true };
        },
        code,
      );

    serve(filesApi.readTextPreview, async ({ path, maxBytes = DEFAULT_PREVIEW_BYTES }) => {
      const bytes = Number(maxBytes);
      const file = requiredPath(path);
      // Refuses zero, negative numbers, infinity and NaN, which is what `Number` makes of a text
      // such as "abc".
      if (!(Number.isFinite(bytes) && bytes > 0)) throw invalid("maxBytes must be a positive number");
      return previews.read(file, bytes);
    });
    serve(filesApi.readTextTailLines, async ({ path, maxLines = DEFAULT_TAIL_LINES, beforeOffset }) => {
      const file = requiredPath(path);
      const lines = Number(maxLines);
      // Written as a negated range because every comparison with NaN is false: `lines <= 0 ||
      // lines > 500` would let NaN through.
      if (!(lines > 0 && lines <= MAX_TAIL_LINES)) {
        throw invalid(`maxLines must be between 1 and ${MAX_TAIL_LINES}`);
      }
      // Undefined stays undefined, since `Number(undefined)` would be NaN and a first request
      // without an offset would be refused.
      const offset = beforeOffset === undefined ? undefined : Number(beforeOffset);
      if (offset !== undefined && !(Number.isFinite(offset) && offset >= 0)) {
        throw invalid("beforeOffset must be a non-negative number");
      }
      return tails.read(file, lines, offset);
    });
    // NaN stands for "no limit given" and leaves the choice to `readDirectoryPage`.
    serve(filesApi.readDir, ({ path, limit }) =>
      readDirectoryPage(textOf(path), limit === undefined ? Number.NaN : Number(limit)),
    );
    serve(filesApi.stat, async ({ path }) => fileStatInfo(await stat(textOf(path))));
    // Describes a link itself, where `stat` above follows it to its target.
    serve(filesApi.lstat, async ({ path }) => fileStatInfo(await lstat(textOf(path))));
    serve(filesApi.exists, async ({ path }) => ({ exists: await exists(textOf(path)) }));
    serve(filesApi.readTextFile, async ({ path }) => ({
      content: await anyText(await readRegularFile(textOf(path))),
    }));
    serve(filesApi.readFileBytes, async ({ path }) => ({
      base64: (await readRegularFile(textOf(path))).toString("base64"),
    }));

    change(filesApi.writeTextFile, ({ path, content }) => write(...pathAndContent(path, content), "utf8"));
    change(filesApi.appendTextFile, ({ path, content }) => appender.append(...pathAndContent(path, content)));
    change(filesApi.writeFileBytes, ({ path, base64 }) => write(...pathAndContent(path, base64), "base64"));
    change(filesApi.keepFormerFile, ({ path }) => keepCopy(presentPath(path), formerFiles));
    change(filesApi.makeDirectory, ({ path, recursive }) =>
      mkdir(textOf(path), { recursive: recursive === true }),
    );
    change(filesApi.renamePath, ({ from, to }) => renameWhenFree(textOf(from), textOf(to)));
    // Both ends are checked: copying from a pipe could wait without end, and copying to a device
    // would write into it.
    change(filesApi.copyFile, async ({ from, to }) =>
      copyFile(await unlessSpecialFile(textOf(from)), await unlessSpecialFile(textOf(to))),
    );
    // With `force`, a path that is already gone counts as removed. A folder still fails unless
    // `recursive` is exactly true.
    change(filesApi.removePath, ({ path, recursive }) =>
      rm(presentPath(path), { force: true, recursive: recursive === true, maxRetries: 5 }),
    );
    change(filesApi.watchPath, ({ path }) => watches.watch(presentPath(path)), "FS_WATCH_ERROR");
    change(filesApi.unwatchPath, ({ path }) => watches.unwatch(presentPath(path)));
  };
}

/** Waits its turn, since the agent may be writing to the same file. */
function write(path: string, content: string, encoding: BufferEncoding): Promise<void> {
  // The resolved path is the key of the queue, so `/a/../b` and `/b` wait for each other.
  return inTurn(resolve(path), () => writeBytes(path, Buffer.from(content, encoding)));
}

/** Replaces the file as a whole, so that a crash or a full disk leaves the old one intact. */
async function writeBytes(path: string, bytes: Buffer): Promise<void> {
  try {
    // The target can differ from the path: for a link it is the file behind it, so the link
    // survives. Passing on the mode keeps the file's permissions.
    const { target, mode } = await findWritableFile(path);
    await replaceFile(target, bytes, mode);
  } catch (error) {
    if (error instanceof FileInUseError) throw new ApiFailure("FILE_IN_USE", error.message, 409);
    // Only a missing file may go on to the plain write below. After any other error, that write
    // could damage a file that still exists.
    if (!isMissing(error)) throw error;
    // The file does not exist yet. `writeFile` makes it, even through a link whose target is missing, but fails if the
    // folder does not exist.
    await writeFile(path, bytes);
  }
}

/**
 * Accepts a path of blanks, unlike `presentPath`, and refuses under another code. The cast relies
 * on `textOf` giving an empty text for whatever is no text.
 */
function requiredPath(path: unknown): string {
  if (textOf(path) === "") throw invalid("path is required");
  return path as string;
}

function presentPath(path: unknown): string {
  if (textOf(path).trim() === "") throw new ApiFailure("BAD_REQUEST", "Missing path");
  return path as string;
}

/**
 * Returns a pair to be spread into the arguments of a write. Empty content is valid; only the path
 * must not be empty.
 */
function pathAndContent(path: unknown, content: unknown): [path: string, content: string] {
  if (textOf(path) === "" || typeof content !== "string") {
    throw invalid("path and string content are required");
  }
  return [path as string, content];
}

function invalid(message: string): ApiFailure {
  return new ApiFailure("INVALID_PARAMS", message);
}
