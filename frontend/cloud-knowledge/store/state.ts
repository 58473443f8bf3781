/*
 * Describes the state behind the knowledge-base views and the values it starts from. The state is
 * built in layers: details, uploads and searches are parts of a selection, and the selection, the
 * dialogs and the list of bases make up the whole. The constants follow the same layers, so
 * spreading one of them over a state resets that layer and leaves the rest as it was.
 */
import type {
  KbAccountInfo,
  KbChunk,
  KbDocument,
  KbDocumentDetail,
  KbInfo,
  NormalizedHit,
} from "../client/records.ts";

/**
 * The document and its passages have separate loading and error members, so one can fail or still
 * be loading while the other is shown.
 */
interface DetailState {
  selectedDocId: string | undefined;
  docDetail: KbDocumentDetail | undefined;
  docDetailLoading: boolean;
  docDetailError: string | undefined;
  docChunks: KbChunk[];
  docChunksLoading: boolean;
  docChunksError: string | undefined;
  hasMoreChunks: boolean;
  /** The last page of passages that was loaded. */
  chunksPageNum: number;
}

interface UploadState {
  /** A document is being uploaded, imported or processed again. */
  uploading: boolean;
  uploadProgress: number;
  uploadError: string | undefined;
  /** The service's answer to the last upload that succeeded. */
  uploadResult: unknown;
}

interface SearchState {
  searchResults: NormalizedHit[];
  searchLoading: boolean;
  searchError: string | undefined;
  /** The text as the user has typed it. */
  searchQuery: string;
}

interface SelectionState extends DetailState, UploadState, SearchState {
  selectedKbId: string | undefined;
  docList: KbDocument[];
  docTotal: number;
  docPageNum: number;
  docKeyword: string;
  docLoading: boolean;
  docError: string | undefined;
}

/** Each dialog is shown while its field is set. */
interface DialogState {
  showCreateKbDialog: boolean;
  showEditKbDialog: KbInfo | undefined;
  showDeleteKbConfirm: string | undefined;
  showDeleteDocConfirm: string | undefined;
  showTextUploadDialog: boolean;
  showUrlParseDialog: boolean;
  /** The HTML file that the web-page import reads instead of an address. */
  urlParseHtmlFile: File | undefined;
}

export interface KnowledgeBaseState extends SelectionState, DialogState {
  kbList: KbInfo[];
  kbTotal: number;
  kbPageNum: number;
  kbKeyword: string;
  kbLoading: boolean;
  kbError: string | undefined;
  kbAccount: KbAccountInfo | undefined;
  kbAccountLoading: boolean;
}

/**
 * Members without a value are written out as `undefined`, because a spread overwrites only the
 * keys it contains: without `docDetailError` here, an old error would outlive the reset. The copy
 * is shallow, so states built from this share the same empty `docChunks` array, which must be
 * replaced and not pushed into.
 */
export const noDetail: DetailState = {
  selectedDocId: undefined,
  docDetail: undefined,
  docDetailLoading: false,
  docDetailError: undefined,
  docChunks: [],
  docChunksLoading: false,
  docChunksError: undefined,
  hasMoreChunks: false,
  chunksPageNum: 1,
};

export const noUpload: UploadState = {
  uploading: false,
  uploadProgress: 0,
  uploadError: undefined,
  uploadResult: undefined,
};

export const noSearch: SearchState = {
  searchResults: [],
  searchLoading: false,
  searchError: undefined,
  searchQuery: "",
};

/**
 * Spread over a full state, this also clears details, upload and search, but keeps `kbList`,
 * `kbKeyword`, the account and the dialogs.
 */
export const noSelection: SelectionState = {
  selectedKbId: undefined,
  docList: [],
  docTotal: 0,
  docPageNum: 1,
  docKeyword: "",
  docLoading: false,
  docError: undefined,
  ...noDetail,
  ...noUpload,
  ...noSearch,
};

export const emptyState: KnowledgeBaseState = {
  ...noSelection,
  kbList: [],
  kbTotal: 0,
  kbPageNum: 1,
  kbKeyword: "",
  kbLoading: false,
  kbError: undefined,
  kbAccount: undefined,
  kbAccountLoading: false,
  showCreateKbDialog: false,
  showEditKbDialog: undefined,
  showDeleteKbConfirm: undefined,
  showDeleteDocConfirm: undefined,
  showTextUploadDialog: false,
  showUrlParseDialog: false,
  urlParseHtmlFile: undefined,
};
