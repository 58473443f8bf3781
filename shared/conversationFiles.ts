/** An image attached to a user message. Bytes are base64 throughout this file. */
export interface ChatImageAttachment {
  id: string;
  /** That of its file, where it had one. */
  name?: string;
  /** Empty in a reference to a stored image. */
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
  /** Only on the way to the host, for content without a file such as pasted text. */
  data?: string;
  filePath?: string;
  /** "copy": the conversation holds its own copy; "reference": `filePath` is the user's own file or folder. */
  mode: "copy" | "reference";
  kind: "file" | "directory";
  /** Absent for a file that could not be read. */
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
  /** Makes no copy: the conversation may name the file or folder where it lies. */
  staysInPlace?: boolean;
}

export interface OutputManifest {
  version: 1;
  /** By normalised original path. */
  entries: Record<string, OutputManifestEntry>;
}

export interface OutputManifestEntry {
  originalPath: string;
  basename: string;
  size: number;
  originalMtime: number;
  snapshottedAt: number;
  /** That of the capture; a shared file keeps what its bundle said. */
  source?: string;
  refId: string;
  refKind: string;
  /** Below the outputs folder; empty when no copy was made. */
  snapshotRelPath: string;
  skipReason?: "oversized" | "copy-failed";
}

/** A file as a message names it. */
export interface OutputResolveInput {
  conversationId?: string;
  originalPath: string;
  workspacePath: string | null;
}

/** Where such a file can be read now. */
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
  /** A home folder is written as "~". */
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
