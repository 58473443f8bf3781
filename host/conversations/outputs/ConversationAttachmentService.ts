import { stat } from "node:fs/promises";
import { basename, join, parse } from "node:path";
import { makeFolder, replaceFile } from "../../../runtime/files/atomicFile.ts";
import { readRegularFile } from "../../../runtime/files/regularFiles.ts";
import { safeFileName } from "../../../runtime/files/safeFileName.ts";
import { MOST_IN_REQUEST } from "../../../shared/api/conversations.ts";
import type {
  ChatFileAttachment,
  ChatImageAttachment,
  HydratedImage,
  OutputCaptureInput,
} from "../../../shared/conversationFiles.ts";
import { modelPictureExtension } from "../../../shared/fileTypes.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import type { ConversationFolders } from "../ConversationFolders.ts";
import { AttachmentOrigins } from "./AttachmentOrigins.ts";
import type { ConversationOutputResolver } from "./ConversationOutputResolver.ts";
import type { ConversationOutputSnapshotService } from "./ConversationOutputSnapshotService.ts";
import { MAX_IMAGE_SIZE } from "./maxImageSize.ts";

const MAX_HYDRATED = 128;
const MAX_FILE_SIZE = 5 * 1024 * 1024;

/** Stores what the user attaches in the conversation's folder, so that messages only need to hold its path. */
export class ConversationAttachmentService {
  readonly origins: AttachmentOrigins;
  readonly #folders: ConversationFolders;
  readonly #outputs: ConversationOutputResolver;
  readonly #snapshots: ConversationOutputSnapshotService;

  constructor(
    folders: ConversationFolders,
    outputs: ConversationOutputResolver,
    snapshots: ConversationOutputSnapshotService,
  ) {
    this.origins = new AttachmentOrigins(folders);
    this.#folders = folders;
    this.#outputs = outputs;
    this.#snapshots = snapshots;
  }

  materialize(conversationId: string, images: ChatImageAttachment[]): Promise<ChatImageAttachment[]> {
    return this.#folders.use(conversationId, () => this.#materialize(conversationId, images));
  }

  materializeFiles(conversationId: string, files: ChatFileAttachment[]): Promise<ChatFileAttachment[]> {
    return this.#folders.use(conversationId, () => this.#materializeFiles(conversationId, files));
  }

  async #materialize(conversationId: string, images: ChatImageAttachment[]): Promise<ChatImageAttachment[]> {
    const folder = this.#folders.attachments(conversationId);
    if (images.length > MOST_IN_REQUEST.attachments) {
      throw new Error(`At most ${MOST_IN_REQUEST.attachments} images can be materialized per request`);
    }
    await makeFolder(folder);
    const names = new NamesOfRequest();
    return Promise.all(
      images.map(async ({ reuseFilePath, ...image }) => {
        if (reuseFilePath && image.filePath) return this.#findAgain(conversationId, image);
        const extension = modelPictureExtension(image.mediaType);
        if (extension === undefined) return image;
        const name = image.name ? `-${parse(safeFileName(image.name)).name}` : "";
        const path = join(folder, names.take(safeId(image.id), `${name}.${extension}`));
        const data =
          image.data || (image.filePath && (await this.#read(conversationId, image.filePath)).data);
        if (!data) return image;
        const bytes = Buffer.from(data, "base64");
        if (bytes.length > MAX_IMAGE_SIZE) throw new Error("Image attachment exceeds 25 MB");
        await replaceFile(path, bytes);
        return { ...image, data, filePath: path };
      }),
    );
  }

  async hydrate(conversationId: string, paths: string[]): Promise<HydratedImage[]> {
    this.#folders.of(conversationId);
    if (paths.length > MAX_HYDRATED) {
      throw new Error(`At most ${MAX_HYDRATED} images can be hydrated per request`);
    }
    return Promise.all(paths.map((path) => this.#read(conversationId, path)));
  }

  async #materializeFiles(
    conversationId: string,
    files: ChatFileAttachment[],
  ): Promise<ChatFileAttachment[]> {
    const folder = this.#folders.attachments(conversationId);
    if (files.length > MOST_IN_REQUEST.attachments) {
      throw new Error(`At most ${MOST_IN_REQUEST.attachments} files can be materialized per request`);
    }
    await makeFolder(folder);
    const names = new NamesOfRequest();
    const stored = await Promise.all(
      files.map(async ({ data, ...file }): Promise<ChatFileAttachment> => {
        const { filePath } = file;
        const name = safeFileName(file.name || basename(filePath ?? ""));
        const path = join(folder, names.take(safeId(file.id), `-${name}`));
        if (file.mode === "reference" && filePath) return file;
        if (filePath) {
          await checkReachable(filePath);
          const original = await stat(filePath);
          const isDirectory = original.isDirectory();
          if (isDirectory || original.size > MAX_FILE_SIZE) {
            const kind = isDirectory ? "directory" : "file";
            return { ...file, mode: "reference", kind, size: original.size };
          }
        }
        const bytes = await bytesOf(file, data);
        if (bytes.length > MAX_FILE_SIZE) throw new Error(`Attachment ${file.name} exceeds 5 MB`);
        await replaceFile(path, bytes);
        return { ...file, name, filePath: path, mode: "copy", kind: "file", size: bytes.length };
      }),
    );
    const references = stored.filter(({ mode }) => mode === "reference");
    const origins = stored.flatMap(({ mode, filePath: copy }, index) => {
      const origin = files[index]?.filePath;
      return mode === "copy" && copy && origin ? [[copy, origin] as const] : [];
    });
    // If one of these fails, the message can still be sent. The chat is only unable to find the user's own files later.
    await Promise.allSettled([
      this.#snapshots.captureMany(conversationId, references.map(inItsPlace)),
      this.origins.remember(conversationId, origins),
    ]);
    return stored;
  }

  async #findAgain(conversationId: string, image: ChatImageAttachment): Promise<ChatImageAttachment> {
    if (image.data) return image;
    const found = await this.#read(conversationId, image.filePath as string);
    return { ...image, data: found.data ?? "", filePath: found.filePath ?? (image.filePath as string) };
  }

  async #read(conversationId: string, originalPath: string): Promise<HydratedImage> {
    const input = { conversationId, originalPath, workspacePath: null };
    const { source, base64 } = await this.#outputs.readImage(input);
    return { originalPath, filePath: source.status === "available" ? source.path : null, data: base64 };
  }
}

function inItsPlace({ id, filePath = "" }: ChatFileAttachment): OutputCaptureInput {
  return { rawPath: filePath, source: "user-upload", refId: id, refKind: "reference", staysInPlace: true };
}

async function bytesOf({ name, filePath }: ChatFileAttachment, data: string | undefined): Promise<Buffer> {
  if (data !== undefined) return Buffer.from(data, "base64");
  if (filePath) return readRegularFile(filePath);
  throw new Error(`Attachment ${name} has no path or content`);
}

/**
 * Gives each attachment of a request its own file name. Different ids can become the same name once `safeId` has
 * replaced characters, and one file would overwrite the other.
 */
class NamesOfRequest {
  readonly #taken = new Set<string>();

  take(id: string, ending: string): string {
    let name = id + ending;
    for (let copy = 2; this.#taken.has(name.toLowerCase()); copy++) name = `${id}-${copy}${ending}`;
    this.#taken.add(name.toLowerCase());
    return name;
  }
}

function safeId(id: unknown): string {
  return (
    String(id ?? "")
      .replace(/[^A-Za-z0-9._-]/g, "_")
      .slice(0, 120) || String(Date.now())
  );
}
