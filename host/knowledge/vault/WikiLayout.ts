import { basename, join, resolve } from "node:path";
import { Failure, type FailureCode } from "../../../shared/failures/Failure.ts";
import { ACTIVITY_LOG, CATEGORY_INDEX, ROOT_INDEX, SCHEMA } from "../../../shared/knowledge/records.ts";
import { isInside } from "../../storage/isInside.ts";
import { isHidden, isValidName, relativePath } from "../common/files.ts";
import { withoutMarkdownEnding } from "../common/markdown.ts";
import { withSlashes } from "../common/text.ts";

export const CAPTURE_STATES = ["queued", "processing", "failed", "archive"] as const;
export type CaptureState = (typeof CAPTURE_STATES)[number];

const RESERVED_PAGES = new Set([ROOT_INDEX, ACTIVITY_LOG, SCHEMA, CATEGORY_INDEX]);
const LONGEST_NAME = 255;

/**
 * Whether a file is one of the program's own, such as a category's index. Ignores letter case: on most desktops
 * "_Index.md" and that index are the same file.
 */
export function isReservedPage(path: string): boolean {
  return RESERVED_PAGES.has(basename(path).toLowerCase());
}

export function isKnowledgeDirectory(name: string, depth: number): boolean {
  return !isHidden(name) && !(depth === 0 && name.toLowerCase() === "wiki");
}

/**
 * Returns the trimmed `value` if it can be the name of a file or folder. If an `ending` is given, the name with this
 * ending must be possible.
 */
export function safeSegment(value: string, refusal: FailureCode, ending = ""): string {
  const segment = value.trim();
  if (/^\.{0,2}$/.test(segment) || !isValidName(segment + ending)) throw new Failure(refusal);
  // Linux limits names by their bytes, and a Chinese character has three.
  const length = process.platform === "linux" ? Buffer.byteLength(segment) : segment.length;
  if (length + ending.length > LONGEST_NAME) throw new Failure("knowledge.nameTooLong");
  return segment;
}

/** The paths of everything in the knowledge base. Folders whose name begins with a dot are internal. */
export class WikiLayout {
  readonly root: string;
  readonly index: string;
  readonly log: string;
  readonly schema: string;
  readonly config: string;
  readonly manifest: string;
  readonly raw: string;
  readonly archive: string;
  readonly locks: string;
  readonly legacyPages: string;
  readonly legacyPendingList: string;
  readonly legacySourceList: string;
  readonly migrationMarker: string;

  constructor(root: string) {
    this.root = resolve(root);
    this.index = this.absolute(ROOT_INDEX);
    this.log = this.absolute(ACTIVITY_LOG);
    this.schema = this.absolute(SCHEMA);
    this.config = this.absolute(".wiki-config");
    this.manifest = this.absolute(".manifest.json");
    this.raw = this.absolute(".raw");
    this.archive = this.absolute(".archive");
    this.locks = this.absolute(".vault-meta/locks");
    this.legacyPages = this.absolute(".legacy-pages");
    this.legacyPendingList = this.absolute(".pending.json");
    this.legacySourceList = this.absolute(".sources.json");
    this.migrationMarker = this.absolute(".wiki-root-layout.json");
  }

  /**
   * Only for paths that the program itself has made. Paths from outside must go through `resolveWikiPath`, which checks
   * them.
   */
  absolute(path: string): string {
    return join(this.root, path);
  }

  relativeToRoot(target: string): string {
    return relativePath(this.root, target);
  }

  captureDirectory(state: CaptureState): string {
    return join(this.root, ".wiki-pending", state);
  }

  category(type: string): string {
    const name = safeSegment(type, "knowledge.invalidCategory");
    if (!isKnowledgeDirectory(name, 0) || isReservedPage(name))
      throw new Failure("knowledge.reservedCategory");
    return this.absolute(name);
  }

  categoryIndex(type: string): string {
    return join(this.category(type), CATEGORY_INDEX);
  }

  page(type: string, title: string): string {
    const name = safeSegment(withoutMarkdownEnding(title.trim()), "knowledge.invalidTitle", ".md");
    return join(this.category(type), `${name}.md`);
  }

  /**
   * Returns the absolute path of a page, and refuses paths that lead elsewhere. It checks the resolved path, since one
   * such as "notes/../.raw" begins harmlessly.
   */
  resolveWikiPath(path: string): string {
    const target = resolve(this.root, withSlashes(path).replace(/^\/+/, ""));
    if (!isInside(this.root, target)) throw new Error("Wiki 路径不能越出知识库");
    const [first = "", ...rest] = this.relativeToRoot(target).split("/");
    if (first === "" || !isKnowledgeDirectory(first, 0) || rest.slice(0, -1).some(isHidden)) {
      throw new Failure("knowledge.noPage");
    }
    return target;
  }
}
