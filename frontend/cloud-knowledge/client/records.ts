// The records of the cloud service, with the names that its answers use.

export interface KbInfo {
  KbId: string;
  Name: string;
  Description?: string;
  DocCount: number;
  /** The number of passages in all its documents. */
  ChunkCount: number;
  Status: "active" | "disabled";
}

export interface KbPage<Row> {
  List: Row[];
  /** The number of rows on all pages. */
  Total: number;
}

export interface KbDocument {
  DocId: string;
  Title: string;
  FileType: string;
  /** Both sizes are in bytes: `FileSize` of the uploaded file, `TextSize` of the text that was taken from it. */
  FileSize: number;
  TextSize?: number;
  ChunkCount: number;
  /** Any word but "processing" and "failed" means ready. */
  Status: string;
}

export interface KbChunk {
  ChunkIndex: number;
  Content: string;
}

export interface KbDocumentDetail extends KbDocument {
  SourceUrl?: string;
  CreateTime?: string;
  UpdateTime?: string;
  /** Only the document's first passages; further ones are loaded page by page. */
  Chunks?: KbChunk[];
  HasMoreChunks?: boolean;
}

/** Some answers have the text in `Content`, others in `ChunkContent`. */
export interface KbSearchHit {
  DocId?: unknown;
  Title?: unknown;
  Content?: unknown;
  ChunkContent?: unknown;
}

/** The service's own words for: active, expired, disabled, never activated. */
export type KbAccountStatus = "已开通" | "已过期" | "已禁用" | "未开通";

export interface KbAccountInfo {
  Status: KbAccountStatus;
  /** Begins with a date; empty when the service never expires. */
  ExpireTime: string;
  /** Only tells whether the account's storage is limited: 0 or less means that it isn't. */
  MaxDataSize: number;
  MaxDataSizeMB: number;
  UsedDataSizeMB: number;
  /** How much of `MaxDataSize` is used; may exceed 100. */
  UsagePercent: number;
}

export interface NormalizedHit {
  DocId: string;
  Title: string;
  Content: string;
}

export function normalizedHit({ DocId, Title, Content, ChunkContent }: KbSearchHit): NormalizedHit {
  return {
    DocId: String(DocId ?? ""),
    Title: String(Title ?? ""),
    Content: String(Content ?? ChunkContent ?? ""),
  };
}
