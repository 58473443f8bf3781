import { readFile, stat } from "node:fs/promises";
import { dirname, isAbsolute, join, resolve } from "node:path";
import { findRealPath } from "../../../runtime/files/findRealPath.ts";
import { MOST_IN_REQUEST } from "../../../shared/api/conversations.ts";
import type {
  OutputFileSource,
  OutputImageRead,
  OutputManifest,
  OutputManifestEntry,
  OutputResolveInput,
} from "../../../shared/conversationFiles.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { modelPictureType } from "../../../shared/fileTypes.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import { isInside } from "../../storage/isInside.ts";
import { type ConversationFolders, isConversationId } from "../ConversationFolders.ts";
import { MAX_IMAGE_SIZE } from "./maxImageSize.ts";
import { readManifest } from "./outputManifest.ts";
import { expandHome, normalizePath } from "./outputPaths.ts";

const WORKERS = 8;

/** The folders and the file list of one conversation, looked up once for each request, however many files it names. */
interface ConversationPlaces {
  outputs: Folder;
  workspace: Folder | undefined;
  manifest: Promise<OutputManifest>;
}

type AvailableSource = Extract<OutputFileSource, { status: "available" }>;

/** A folder: its path as given, and its real path once links have been followed. */
interface Folder {
  path: string;
  realPath: Promise<string>;
}

/**
 * Finds the files that messages name: in the conversation's own folders, or at the places that its list of captured
 * files records.
 */
export class ConversationOutputResolver {
  readonly #folders: ConversationFolders;
  readonly #workspacePathOf: (conversationId: string) => Promise<string | null>;

  constructor(
    folders: ConversationFolders,
    workspacePathOf: (conversationId: string) => Promise<string | null>,
  ) {
    this.#folders = folders;
    this.#workspacePathOf = workspacePathOf;
  }

  async resolveMany(inputs: OutputResolveInput[]): Promise<OutputFileSource[]> {
    if (inputs.length > MOST_IN_REQUEST.references) {
      throw new Error(`At most ${MOST_IN_REQUEST.references} output paths can be resolved per request`);
    }
    const known = new Map<string, Promise<ConversationPlaces>>();
    const sources: OutputFileSource[] = [];
    const waiting = inputs.entries();
    const work = async () => {
      for (const [index, input] of waiting) sources[index] = await this.#resolve(input, known);
    };
    await Promise.all(Array.from({ length: Math.min(WORKERS, inputs.length) }, work));
    return sources;
  }

  async readImage(input: OutputResolveInput): Promise<OutputImageRead> {
    const source = await this.#resolve(input, new Map());
    const nothing = { source, base64: null, mimeType: null };
    if (source.status !== "available") return nothing;
    const mimeType = modelPictureType(source.path);
    if (mimeType === undefined) return nothing;
    const file = await stat(source.path);
    if (!file.isFile() || file.size > MAX_IMAGE_SIZE) return nothing;
    return { source, base64: await readFile(source.path, "base64"), mimeType };
  }

  async #resolve(
    { conversationId = "", originalPath, workspacePath }: OutputResolveInput,
    known: Map<string, Promise<ConversationPlaces>>,
  ): Promise<OutputFileSource> {
    const path = expandHome(originalPath);
    const name = baseName(path);
    const missing = { status: "missing", basename: name, originalPath } as const;
    if (!isConversationId(conversationId) || name === "") return missing;

    const places = known.get(conversationId) ?? this.#placesOf(conversationId);
    known.set(conversationId, places);
    const { outputs, manifest, workspace: recorded } = await places;
    // The page could send any folder as the workspace. It is only searched if the host has it on record for this
    // conversation.
    const isWorkspace = workspacePath && recorded?.path === resolve(workspacePath);
    const workspace = isWorkspace ? recorded : undefined;

    const inWorkspace = [...new Set([path, name])].map((part) => join(workspacePath ?? "", part));
    const candidates: [Folder | undefined, string][] = isAbsolute(path)
      ? [
          [outputs, path],
          [workspace, path],
        ]
      : inWorkspace.map((place) => [workspace, place]);
    for (const [folder, candidate] of candidates) {
      const found = folder && (await available(folder, candidate));
      if (found) return found;
    }

    const { entries } = await manifest;
    const key = normalizePath(path);
    const entry = Object.hasOwn(entries, key) ? entries[key] : undefined;
    const found =
      (entry && (await originalOf(entry))) ?? (await available(outputs, join(outputs.path, name)));
    if (found) return found;
    if (entry) return (await snapshotOf(outputs, entry)) ?? { status: "skipped", entry };
    const namesake = Object.values(entries).find(
      ({ basename, snapshotRelPath }) => basename === name && snapshotRelPath !== "",
    );
    return (namesake && ((await originalOf(namesake)) ?? (await snapshotOf(outputs, namesake)))) ?? missing;
  }

  async #placesOf(conversationId: string): Promise<ConversationPlaces> {
    const outputs = this.#folders.outputs(conversationId);
    const workspacePath = await this.#workspacePathOf(conversationId);
    return {
      outputs: folderAt(outputs),
      workspace: workspacePath ? folderAt(resolve(workspacePath)) : undefined,
      manifest: readManifest(outputs).catch(() => ({ version: 1, entries: {} })),
    };
  }
}

function folderAt(path: string): Folder {
  const realPath = checkReachable(path).then(() => findRealPath(path));
  // Whoever awaits `realPath` handles its failure. If nobody does, it must not become an unhandled rejection.
  realPath.catch(() => {});
  return { path, realPath };
}

/** The file or folder at `path`, if it exists and really lies in `folder`, also after links have been followed. */
async function available(folder: Folder, path: string): Promise<AvailableSource | undefined> {
  try {
    const realFolder = await folder.realPath;
    // Check this before accessing the file: for a path such as "//host/share/a.png", Windows would log in to that host.
    if (!isInside(folder.path, path) && !isInside(realFolder, path)) return undefined;
    const place = await findRealPath(path);
    if (!isInside(realFolder, place)) return undefined;
    const isDirectory = (await stat(place)).isDirectory();
    return { status: "available", path: resolve(path), isFromSnapshot: false, isDirectory };
  } catch {
    return undefined;
  }
}

/**
 * The original of a captured file, outside the conversation's folders. It is preferred to the conversation's copy,
 * because the user would take the copy for the document itself and work on that. Files of a shared conversation have no
 * original here: their paths are those of another computer.
 */
async function originalOf({
  originalPath,
  refKind,
}: OutputManifestEntry): Promise<AvailableSource | undefined> {
  if (refKind === "shared") return undefined;
  const file = await checkReachable(dirname(originalPath))
    .then(() => stat(originalPath))
    .catch(() => undefined);
  const path = resolve(originalPath);
  return file && { status: "available", path, isFromSnapshot: false, isDirectory: file.isDirectory() };
}

async function snapshotOf(
  outputs: Folder,
  { snapshotRelPath }: OutputManifestEntry,
): Promise<AvailableSource | undefined> {
  if (snapshotRelPath === "") return undefined;
  const copy = await available(outputs, join(outputs.path, snapshotRelPath));
  return copy && { ...copy, isFromSnapshot: true, isDirectory: false };
}
