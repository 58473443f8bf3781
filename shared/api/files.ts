import { type Done, route } from "./route.ts";

export interface TextFilePreview {
  content: string;
  size: number;
  truncated: boolean;
  binary: boolean;
}

export interface TextFileTail {
  /** The lines, the oldest first. `offset` is the position of a line's first byte in the file. */
  lines: { offset: number; text: string }[];
  size: number;
  /** Pass this to the next call to read the lines before these. */
  beforeOffset: number | null;
  hasMore: boolean;
}

export interface DirectoryPage {
  entries: { name: string; path: string; isDir: boolean; isLink: boolean; size: 0; mtime: null }[];
  /** How many entries the folder has; when `truncated`, it has at least this many. */
  total: number;
  truncated: boolean;
}

export interface FileStatInfo {
  size: number;
  isDir: boolean;
  isFile: boolean;
  isSymlink: boolean;
  mtime: string;
  atime: string;
  birthtime: string;
  mode: number;
}

export type FileChangeType = "create" | "change";

/** Payload of the event "fs:change". */
export interface FileChangeEvent {
  type: FileChangeType;
  /** The watched path. */
  path: string;
  paths: string[];
  changes: { type: FileChangeType; path: string }[];
  /** Too many changes to name: anything below `path` may have changed. */
  overflow: boolean;
}

interface PathInput {
  path: string;
}

export const readTextPreview = route<PathInput & { maxBytes?: number }, TextFilePreview>(
  "GET",
  "/fs/read-text-preview",
);
export const readTextTailLines = route<
  PathInput & { maxLines?: number; beforeOffset?: number },
  TextFileTail
>("GET", "/fs/read-text-tail-lines");
export const readDir = route<PathInput & { limit?: number }, DirectoryPage>("GET", "/fs/read-dir");
export const stat = route<PathInput, FileStatInfo>("GET", "/fs/stat");
export const lstat = route<PathInput, FileStatInfo>("GET", "/fs/lstat");
export const exists = route<PathInput, { exists: boolean }>("GET", "/fs/exists");
export const readTextFile = route<PathInput, { content: string }>("GET", "/fs/read-text-file");
export const readFileBytes = route<PathInput, { base64: string }>("GET", "/fs/read-file");

export const writeTextFile = route<PathInput & { content: string }, Done>("POST", "/fs/write-text-file");
export const appendTextFile = route<PathInput & { content: string }, Done>("POST", "/fs/append-text-file");
export const writeFileBytes = route<PathInput & { base64: string }, Done>("POST", "/fs/write-file");
/** Keeps a copy of a file for 30 days, before the file is overwritten. */
export const keepFormerFile = route<PathInput, Done>("POST", "/fs/keep-former");
export const makeDirectory = route<PathInput & { recursive?: boolean }, Done>("POST", "/fs/mkdir");
export const renamePath = route<{ from: string; to: string }, Done>("POST", "/fs/rename");
export const copyFile = route<{ from: string; to: string }, Done>("POST", "/fs/copy-file");
export const removePath = route<PathInput & { recursive?: boolean }, Done>("DELETE", "/fs/remove");
export const watchPath = route<PathInput, Done>("POST", "/fs/watch");
export const unwatchPath = route<PathInput, Done>("POST", "/fs/unwatch");

/**
 * HTML files are previewed at the address "preview.localhost", so that their scripts share an origin with no page of
 * ours.
 */
export const PREVIEW_HOST_NAME = "preview";

/**
 * A message from a previewed HTML page to the window that shows it. Any script in the page can send one too, so it
 * can't be trusted.
 */
export type PreviewedPageMessage =
  | { type: "tavo-preview-link"; url: string }
  /** Parts of the page come from the web and were not loaded. */
  | { type: "tavo-preview-incomplete" };

export const createHtmlPreviewSession = route<PathInput, { urlPath: string }>(
  "POST",
  "/fs/html-preview-session",
);
