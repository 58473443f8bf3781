// As the service writes them.

export interface KbInfo {
  KbId: string;
  Name: string;
  Description?: string;
  DocCount: number;
  /** The passages of all its documents. */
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
  /** Bytes of the uploaded file, and of the text that was taken from it. */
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
  /** The first of the document's passages. */
  Chunks?: KbChunk[];
  HasMoreChunks?: boolean;
}

/** Some answers have the text as `ChunkContent`. */
export interface KbSearchHit {
  DocId?: unknown;
  Title?: unknown;
  Content?: unknown;
  ChunkContent?: unknown;
}

/** The words are the service's own. */
export type KbAccountStatus = "已开通" | "已过期" | "已禁用" | "未开通";

export interface KbAccountInfo {
  Status: KbAccountStatus;
  /** Begins with a date; empty when the service never expires. */
  ExpireTime: string;
  /** 0 or less: no limit. */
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
