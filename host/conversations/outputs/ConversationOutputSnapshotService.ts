import type { Stats } from "node:fs";
import { rm, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join } from "node:path";
import { makeFolder, replaceByCopy, replaceFile } from "../../../runtime/files/atomicFile.ts";
import { MOST_IN_REQUEST } from "../../../shared/api/conversations.ts";
import type {
  OutputCaptureInput,
  OutputManifest,
  OutputManifestEntry,
  ShareBundleAttachment,
} from "../../../shared/conversationFiles.ts";
import { recordOf, textOf } from "../../../shared/looseValues.ts";
import type { Untrusted } from "../../api/handle.ts";
import { createSecretPathTest } from "../../files/secretPaths.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import { isInside } from "../../storage/isInside.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import type { ConversationFolders } from "../ConversationFolders.ts";
import { updateManifest } from "./outputManifest.ts";
import { expandHome, normalizePath, pathHash, TOOL_PICTURES } from "./outputPaths.ts";

const MAX_FILE_SIZE = 5 * 1024 ** 3;

type Entries = OutputManifest["entries"];

/** Keeps copies of the files that a conversation names, since the originals may be moved or deleted. */
export class ConversationOutputSnapshotService {
  readonly #folders: ConversationFolders;
  readonly #queues = new KeyedQueues();
  readonly #holdsSecrets = createSecretPathTest("/");
  #swept: Promise<void> | undefined;

  constructor(folders: ConversationFolders) {
    this.#folders = folders;
  }

  /** Deletes copies left unfinished when the program last ended. Only the process that makes copies may call this. */
  sweep(): void {
    this.#swept = rm(this.#folders.unfinishedCopies, { recursive: true, force: true }).catch(() => {});
  }

  /**
   * Returns for each file its entry in the conversation's list of captured files. It is null if the path is no file
   * that may be copied, or already lies among the conversation's outputs.
   */
  async captureMany(
    conversationId: string,
    inputs: Untrusted<OutputCaptureInput>[],
  ): Promise<(OutputManifestEntry | null)[]> {
    const outputs = this.#folders.outputs(conversationId);
    if (inputs.length > MOST_IN_REQUEST.captures) {
      throw new Error(`At most ${MOST_IN_REQUEST.captures} output files can be captured per request`);
    }
    const captured: (OutputManifestEntry | null)[] = [];
    await this.#update(conversationId, outputs, async (entries) => {
      for (const input of inputs) {
        const record: Untrusted<OutputCaptureInput> = recordOf(input);
        const entry = (await this.#mayBeKept(textOf(record.rawPath)))
          ? await capture(outputs, entries, record, this.#folders.unfinishedCopies)
          : null;
        if (entry) entries[entry.originalPath] = entry;
        captured.push(entry);
      }
      return captured.some((entry) => entry !== null);
    });
    return captured;
  }

  /** Stores the files that came with a shared conversation. */
  async installShared(
    conversationId: string,
    attachments: unknown[],
  ): Promise<{ installed: number; skipped: number }> {
    const outputs = this.#folders.outputs(conversationId);
    let installed = 0;
    await this.#update(conversationId, outputs, async (entries) => {
      for (const attachment of attachments) {
        const entry = await install(outputs, entries, recordOf(attachment)).catch(() => null);
        if (!entry) continue;
        entries[entry.originalPath] = entry;
        installed++;
      }
      return installed > 0;
    });
    return { installed, skipped: attachments.length - installed };
  }

  /**
   * False for files with keys or passwords: the agent could read their copies, and they would be passed on when the
   * user shares the conversation.
   */
  async #mayBeKept(path: string): Promise<boolean> {
    const isReachable = await checkReachable(dirname(expandHome(path))).then(
      () => true,
      () => false,
    );
    return isReachable && !(await this.#holdsSecrets(path));
  }

  #update(
    conversationId: string,
    outputs: string,
    change: (entries: Entries) => Promise<boolean>,
  ): Promise<void> {
    const update = async () => {
      await this.#swept;
      await makeFolder(outputs);
      await updateManifest(outputs, change);
    };
    return this.#queues.run(conversationId, () => this.#folders.write(conversationId, update));
  }
}

async function capture(
  outputs: string,
  entries: Entries,
  input: Untrusted<OutputCaptureInput>,
  workshop: string,
): Promise<OutputManifestEntry | null> {
  const path = expandHome(textOf(input.rawPath));
  const isToolPicture = isInside(join(outputs, TOOL_PICTURES), path);
  if (!isAbsolute(path) || (isInside(outputs, path) && !isToolPicture)) return null;
  let file: Stats;
  try {
    file = await stat(path);
  } catch {
    return null;
  }
  const known = entries[normalizePath(path)];
  if (input.staysInPlace && known) return known;
  if (!file.isFile() && !(input.staysInPlace && file.isDirectory())) return null;
  const entry: OutputManifestEntry = {
    originalPath: normalizePath(path),
    basename: basename(path),
    size: file.size,
    originalMtime: file.mtimeMs,
    snapshottedAt: Date.now(),
    source: input.source as string,
    refId: textOf(input.refId),
    refKind: textOf(input.refKind),
    snapshotRelPath: "",
  };
  // Pictures that a tool has returned already lie in the conversation's folder, so they are not copied again.
  if (isToolPicture) return { ...entry, snapshotRelPath: `${TOOL_PICTURES}/${entry.basename}` };
  if (input.staysInPlace) return entry;
  if (file.size > MAX_FILE_SIZE) return { ...entry, skipReason: "oversized" };
  const snapshotRelPath = freeSnapshotPath(entries, entry);
  try {
    await makeFolder(workshop);
    await replaceByCopy(join(outputs, snapshotRelPath), path, workshop);
  } catch {
    return { ...entry, skipReason: "copy-failed" };
  }
  return { ...entry, snapshotRelPath };
}

async function install(
  outputs: string,
  entries: Entries,
  attachment: Untrusted<ShareBundleAttachment>,
): Promise<OutputManifestEntry | null> {
  const path = expandHome(textOf(attachment.originalPath));
  const name = textOf(attachment.basename).split(/[\\/]/).at(-1) as string;
  if (typeof attachment.data !== "string" || !isAbsolute(path) || ["", ".", ".."].includes(name)) return null;
  const file = { originalPath: normalizePath(path), basename: name };
  // A shared file may come from another system, with characters in its name that Windows does not allow. After a colon,
  // Windows would even write into a hidden stream of another file.
  const storedName = name.replace(/[<>:"|?*]/g, "_");
  const snapshotRelPath = freeSnapshotPath(entries, { ...file, basename: storedName });
  await replaceFile(join(outputs, snapshotRelPath), Buffer.from(attachment.data, "base64"));
  return {
    ...file,
    size: Number(attachment.sizeBytes ?? 0),
    originalMtime: 0,
    snapshottedAt: Date.now(),
    source: attachment.source as string,
    refId: "shared-import",
    refKind: "shared",
    snapshotRelPath,
  };
}

/**
 * The path for a file's copy, relative to the outputs folder. If two original paths have the same hash, the second one
 * gets a folder with a number.
 */
function freeSnapshotPath(
  entries: Entries,
  { originalPath, basename: name }: Pick<OutputManifestEntry, "originalPath" | "basename">,
): string {
  const others = Object.values(entries).filter((entry) => entry.originalPath !== originalPath);
  const taken = new Set(others.map(({ snapshotRelPath }) => snapshotRelPath.toLowerCase()));
  const hash = pathHash(originalPath);
  let path = `files/${hash}/${name}`;
  for (let copy = 2; taken.has(path.toLowerCase()); copy++) path = `files/${hash}-${copy}/${name}`;
  return path;
}
