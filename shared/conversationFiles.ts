/** An image attached to a user message. Bytes are base64 throughout this file. */
export interface ChatImageAttachment {
  id: string;
  /** The name of the image's file, if it came from one. */
  name?: string;
  /** Base64. Empty when the image is stored already and `filePath` names it. */
  data: string;
  mediaType: string;
  filePath?: string;
  /** The conversation already holds the file at `filePath`: read it there instead of storing it again. */
  reuseFilePath?: boolean;
}

/** A file or folder attached to a user message. */
export interface ChatFileAttachment {
  id: string;
  name: string;
  /** The content, if there is no file, as for pasted text. The page sends it only to have it stored. */
  data?: string;
  filePath?: string;
  /** "copy": the conversation holds its own copy; "reference": `filePath` is the user's own file or folder. */
  mode: "copy" | "reference";
  kind: "file" | "directory";
  /** In bytes. Absent for a file that could not be read. */
  size?: number;
}

/** The bytes of a stored image; nulls when it was not found or cannot be read. */
export interface HydratedImage {
  originalPath: string;
  filePath: string | null;
  data: string | null;
}

/** A file to copy into the conversation's outputs before it moves or vanishes. */
export interface OutputCaptureInput {
  rawPath: string;
  source: "tool-output" | "user-upload" | "code-save";
  /** The tool call or message that brought the file; empty for a saved code block. */
  refId: string;
  /** The tool's name, "image", "reference", or the code block's language. */
  refKind: string;
  /** The file or folder isn't copied. The conversation only notes that it may show it from where it lies. */
  staysInPlace?: boolean;
}

export interface OutputManifest {
  version: 1;
  /** The entries by the normalised path of the original file. */
  entries: Record<string, OutputManifestEntry>;
}

export interface OutputManifestEntry {
  originalPath: string;
  basename: string;
  size: number;
  originalMtime: number;
  snapshottedAt: number;
  /**
   * What has brought the file, such as "tool-output" or "user-upload". For a file from an imported share bundle, it is
   * what the bundle says.
   */
  source?: string;
  refId: string;
  refKind: string;
  /** The path of the file's copy, counted from the outputs folder; empty when no copy was made. */
  snapshotRelPath: string;
  skipReason?: "oversized" | "copy-failed";
}

/** A file as a message names it. It may have moved or vanished since. */
export interface OutputResolveInput {
  conversationId?: string;
  originalPath: string;
  workspacePath: string | null;
}

/** Where a file that a message names can be read now. */
export type OutputFileSource =
  | { status: "available"; path: string; isFromSnapshot: boolean; isDirectory: boolean }
  | { status: "skipped"; entry: OutputManifestEntry }
  | { status: "missing"; basename: string; originalPath: string };

export type OutputImageRead = { source: OutputFileSource } & (
  | { base64: string; mimeType: string }
  | { base64: null; mimeType: null }
);

/** An output file inside a share bundle, or the reason why it is not there. */
export type ShareBundleAttachment = {
  basename: string;
  /** The path on the sender's computer. His home folder is written as "~". */
  originalPath: string;
  source?: string;
  sizeBytes: number;
} & (
  | { data: string; mediaType?: string; skipReason?: undefined }
  | {
      data?: undefined;
      skipReason:
        | "user-upload-excluded"
        | "snapshot-unavailable"
        | "oversized"
        | "budget-exceeded"
        | "missing";
    }
);
