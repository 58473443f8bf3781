/*
 * Holds the state behind the cloud knowledge views and runs the requests that load or change it. A
 * loading action calls `begin` for its kind of request, awaits the client, and writes the answer
 * only if `isWanted()` still holds; `forget` gives up requests whose selection, keyword or page is
 * outdated. Uploads, text imports and retries share `takeIn`, which reloads the lists afterwards.
 * Actions on documents and searches work on `selectedKbId`, so `selectKb` has to come first. A
 * change of login name resets everything.
 */
import { create } from "zustand";
import type { AccountApiEnvelope } from "../../account/accountClient.ts";
import { useAuthStore } from "../../account/authStore.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import * as client from "../client/knowledgeBaseClient.ts";
import { type KbInfo, normalizedHit } from "../client/records.ts";
import { validateUploadFile } from "../client/validateUploadFile.ts";
import { begin, forget, forgetAll, outcomeOf, payloadOf } from "./questions.ts";
import { emptyState, type KnowledgeBaseState, noDetail, noSearch, noSelection, noUpload } from "./state.ts";

export const PAGE_SIZE = 20;
/**
 * Used both in the request and to judge whether more chunks follow, so the two must stay the same
 * number.
 */
const CHUNK_PAGE_SIZE = 50;
const SEARCH_HITS = 20;

/** No action rejects: an error is put into the state, or the action resolves with false. */
interface Actions {
  fetchKbList(): Promise<void>;
  selectKb(id: string): void;
  createKb(name: string, description?: string): Promise<boolean>;
  updateKb(id: string, name: string, description?: string): Promise<boolean>;
  deleteKb(id: string): Promise<boolean>;
  toggleKbStatus(id: string): Promise<void>;
  /** The setters for a keyword or a page number load nothing; the caller has to. */
  setKbKeyword(keyword: string): void;
  setKbPageNum(page: number): void;
  fetchKbAccount(): Promise<void>;

  fetchDocList(): Promise<void>;
  setDocKeyword(keyword: string): void;
  setDocPageNum(page: number): void;
  uploadDoc(file: File): Promise<boolean>;
  upsertTextDoc(title: string, texts: string[], sourceUrl?: string): Promise<boolean>;
  /** Has the service process a document again whose processing has failed. */
  retryDoc(id: string): Promise<boolean>;
  deleteDoc(id: string): Promise<boolean>;
  resetUploadState(): void;

  fetchDocDetail(id: string): Promise<void>;
  fetchMoreChunks(id: string): Promise<void>;
  clearDocDetail(): void;

  searchKb(query: string): Promise<void>;
  setSearchQuery(query: string): void;
  clearSearchResults(): void;

  setShowCreateKbDialog(show: boolean): void;
  setShowEditKbDialog(knowledgeBase: KbInfo | undefined): void;
  setShowDeleteKbConfirm(id: string | undefined): void;
  setShowDeleteDocConfirm(id: string | undefined): void;
  setShowTextUploadDialog(show: boolean): void;
  setShowUrlParseDialog(show: boolean, file?: File): void;
  openUrlParseDialog(file?: File): void;
}

/** What the service last said about the account's knowledge bases. It is kept in memory only. */
export const useKnowledgeBaseStore = create<KnowledgeBaseState & Actions>()((set, get) => {
  const texts = () => getTexts(cloudKnowledgeTexts).store;
  const warn = (title: string, message: string) =>
    useToastStore.getState().addToast({ type: "error", title, message });

  // Reduces an outcome to yes or no. The error text is not stored, so a caller learns only that
  // the change failed.
  const succeeds = async (change: Promise<AccountApiEnvelope>) =>
    (await outcomeOf(change)).error === undefined;

  // Reloads the list only after a success, and waits for it: when this resolves with true, the
  // attempt to reload is over too.
  const changeKbList = async (change: Promise<AccountApiEnvelope>) => {
    const isDone = await succeeds(change);
    if (isDone) await get().fetchKbList();
    return isDone;
  };

  const setStatus = (id: string, Status: KbInfo["Status"]) =>
    set(({ kbList }) => ({ kbList: kbList.map((kb) => (kb.KbId === id ? { ...kb, Status } : kb)) }));

  /** Also loads the knowledge bases and the account, since each document changes the counts and the used storage. */
  const reload = async () => {
    await get().fetchDocList();
    await get().fetchKbList();
    await get().fetchKbAccount();
  };

  /** Uploads or imports a document into the selected knowledge base, or has one processed again. */
  const takeIn = async (
    change: (KbId: string) => Promise<AccountApiEnvelope>,
    refusal: string,
    objection?: string,
  ): Promise<boolean> => {
    // The target is fixed before the request. Selecting another knowledge base during an upload
    // does not redirect it.
    const { selectedKbId } = get();
    if (!selectedKbId || objection) {
      // A missing selection is reported first, even if there is an objection to the file as well.
      set({ uploadError: selectedKbId ? objection : texts().selectKbFirst });
      return false;
    }
    const isWanted = begin("upload");
    set({ ...noUpload, uploading: true });
    const { data, error } = await outcomeOf(change(selectedKbId), refusal);
    // The progress jumps to 100 once the service has answered, whether it accepted the document or
    // not.
    if (isWanted()) set({ uploadProgress: 100, uploadResult: data, uploadError: error });
    // The user has moved on to another knowledge base, whose page does not show this error.
    else if (error) warn(refusal, error);
    // Runs even if the user has moved on, because the counts and the used storage have changed
    // anyway. `uploading` stays true until the reload has ended.
    if (error === undefined) await reload();
    // Asked again, since another knowledge base may have been selected, or another upload begun,
    // during the reload.
    if (isWanted()) set({ uploading: false });
    return error === undefined;
  };

  return {
    ...emptyState,

    async fetchKbList() {
      const isWanted = begin("bases");
      const { kbPageNum, kbKeyword } = get();
      set({ kbLoading: true });
      const query = { PageNum: kbPageNum, PageSize: PAGE_SIZE, Keyword: kbKeyword };
      const { data, error } = await payloadOf(client.listKnowledgeBase(query));
      // An outdated answer leaves `kbLoading` alone: the newer request, or the setter that gave
      // this one up, has already set it.
      if (!isWanted()) return;
      // On an error the old list stays in place, next to `kbError`.
      set({ kbLoading: false, kbError: error, ...(data && { kbList: data.List, kbTotal: data.Total }) });
      // The page may have vanished, for example when the 21st entry, alone on page 2, was deleted:
      // the total of 20 gives one page, so page 1 is loaded instead.
      if (!data || kbPageNum <= pageCount(data.Total)) return;
      set({ kbPageNum: pageCount(data.Total) });
      await get().fetchKbList();
    },

    selectKb(selectedKbId) {
      // Gives up everything that belongs to the previous selection. The list of knowledge bases
      // and the account do not depend on it and go on loading. An upload still under way is not
      // stopped, but its error then appears as a toast.
      forget("documents", "detail", "chunks", "search", "upload");
      set({ ...noSelection, selectedKbId });
      void get().fetchDocList();
    },

    createKb: (Name, Description) => changeKbList(client.createKnowledgeBase({ Name, Description })),
    updateKb: (KbId, Name, Description) =>
      changeKbList(client.updateKnowledgeBase({ KbId, Name, Description })),

    async deleteKb(id) {
      if (!(await succeeds(client.deleteKnowledgeBase(id)))) return false;
      // Compared after the request, because the user may have selected another knowledge base in
      // the meantime, and that selection must survive.
      if (get().selectedKbId === id) {
        forget("documents", "detail", "chunks", "search", "upload");
        set(noSelection);
      }
      await get().fetchKbList();
      return true;
    },

    async toggleKbStatus(id) {
      // The status is taken from the loaded page of the list; an id that is not on it changes
      // nothing.
      const before = get().kbList.find(({ KbId }) => KbId === id)?.Status;
      if (!before) return;
      const next = before === "active" ? "disabled" : "active";
      // Shows the new status before the service has confirmed it. If the request fails, the old
      // one is put back and a toast gives the reason.
      setStatus(id, next);
      try {
        await client.setKnowledgeBaseStatus(id, next);
      } catch (error) {
        setStatus(id, before);
        warn(texts().switchFailed, (error as Error).message);
      }
    },

    setKbKeyword(kbKeyword) {
      // A list requested with the old keyword must not arrive under the new one. As that request
      // will no longer clear `kbLoading`, it is cleared here. The page returns to 1, since the new
      // matches may fill fewer pages.
      forget("bases");
      set({ kbKeyword, kbPageNum: 1, kbLoading: false });
    },
    setKbPageNum(kbPageNum) {
      forget("bases");
      set({ kbPageNum, kbLoading: false });
    },

    async fetchKbAccount() {
      const isWanted = begin("account");
      set({ kbAccountLoading: true });
      // An error is dropped here: the previous account data simply stays.
      const { data } = await payloadOf(client.fetchKbAccount());
      if (isWanted()) set({ kbAccountLoading: false, ...(data && { kbAccount: data }) });
    },

    async fetchDocList() {
      const { selectedKbId, docPageNum, docKeyword } = get();
      // Without a selection nothing is requested and the state stays as it is.
      if (!selectedKbId) return;
      const isWanted = begin("documents");
      set({ docLoading: true });
      const query = {
        KbId: selectedKbId,
        PageNum: docPageNum,
        PageSize: PAGE_SIZE,
        Keyword: docKeyword,
      };
      const { data, error } = await payloadOf(client.listDocuments(query));
      if (!isWanted()) return;
      set({ docLoading: false, docError: error, ...(data && { docList: data.List, docTotal: data.Total }) });
      // As in `fetchKbList`, falls back to the last page if the current one no longer exists.
      if (!data || docPageNum <= pageCount(data.Total)) return;
      set({ docPageNum: pageCount(data.Total) });
      await get().fetchDocList();
    },

    setDocKeyword(docKeyword) {
      forget("documents");
      set({ docKeyword, docPageNum: 1, docLoading: false });
    },
    setDocPageNum(docPageNum) {
      forget("documents");
      set({ docPageNum, docLoading: false });
    },

    // The file is checked before anything is sent; an objection ends up in `uploadError` without a
    // request.
    uploadDoc: (file) =>
      takeIn(
        (KbId) => client.uploadDocument(KbId, file),
        texts().uploadFailed,
        validateUploadFile(file).error,
      ),
    upsertTextDoc: (Title, Texts, SourceUrl) =>
      takeIn((KbId) => client.upsertText({ KbId, Title, Texts, SourceUrl }), texts().writeFailed),
    // Shares the state of an upload, so its error also appears in `uploadError`.
    retryDoc: (id) => takeIn((KbId) => client.reprocessDocument(KbId, id), texts().retryFailed),
    resetUploadState() {
      forget("upload");
      set(noUpload);
    },

    async deleteDoc(id) {
      const { selectedKbId } = get();
      if (!selectedKbId || !(await succeeds(client.deleteDocument(selectedKbId, id)))) return false;
      await reload();
      // Checked after the reload, so that a document opened in the meantime is not closed.
      if (get().selectedDocId === id) get().clearDocDetail();
      return true;
    },

    async fetchDocDetail(id) {
      const { selectedKbId } = get();
      if (!selectedKbId) return;
      // Chunks still on their way belong to the document shown before, and must not be appended to
      // this one.
      forget("chunks");
      const isWanted = begin("detail");
      set({ ...noDetail, selectedDocId: id, docDetailLoading: true });
      const { data, error } = await payloadOf(client.getDocumentDetail(selectedKbId, id));
      if (!isWanted()) return;
      set({
        docDetailLoading: false,
        docDetail: data,
        docDetailError: error,
        docChunks: data?.Chunks ?? [],
        hasMoreChunks: data?.HasMoreChunks ?? false,
      });
    },

    async fetchMoreChunks(id) {
      // Two calls in quick succession read the same page number, and the later one supersedes the
      // first, so the page is appended only once. After an error `chunksPageNum` is unchanged, and
      // the next call asks for the same page again.
      const { selectedKbId, chunksPageNum, docChunks } = get();
      if (!selectedKbId) return;
      const isWanted = begin("chunks");
      set({ docChunksLoading: true });
      const page = chunksPageNum + 1;
      const { data, error } = await payloadOf(
        client.getDocumentChunks(selectedKbId, id, page, CHUNK_PAGE_SIZE),
      );
      if (!isWanted()) return;
      set({ docChunksLoading: false, docChunksError: error });
      if (!data) return;
      // A full page of 50 suggests that more follow, while 49 end the list. If the last page
      // happens to be full, the next request brings nothing and ends it.
      const further = data.List ?? [];
      set({
        docChunks: [...docChunks, ...further],
        chunksPageNum: page,
        hasMoreChunks: further.length >= CHUNK_PAGE_SIZE,
      });
    },

    clearDocDetail() {
      forget("detail", "chunks");
      set(noDetail);
    },

    async searchKb(query) {
      const { selectedKbId } = get();
      const Query = query.trim();
      // Comes before the check for a blank query, so that clearing the field also gives up a
      // search under way and removes its hits.
      const isWanted = begin("search");
      set({ ...noSearch, searchQuery: query });
      if (!selectedKbId || !Query) return;
      set({ searchLoading: true });
      const search = { KbId: selectedKbId, Query, TopK: SEARCH_HITS };
      const { data, error } = await payloadOf(client.searchKnowledgeBase(search));
      if (!isWanted()) return;
      set({
        searchLoading: false,
        searchError: error,
        searchResults: (data?.List ?? []).map(normalizedHit),
      });
    },

    // Changes only the typed text; the hits stay until the next `searchKb` or
    // `clearSearchResults`.
    setSearchQuery: (searchQuery) => set({ searchQuery }),
    clearSearchResults() {
      forget("search");
      set(noSearch);
    },

    setShowCreateKbDialog: (showCreateKbDialog) => set({ showCreateKbDialog }),
    setShowEditKbDialog: (showEditKbDialog) => set({ showEditKbDialog }),
    setShowDeleteKbConfirm: (showDeleteKbConfirm) => set({ showDeleteKbConfirm }),
    setShowDeleteDocConfirm: (showDeleteDocConfirm) => set({ showDeleteDocConfirm }),
    setShowTextUploadDialog: (showTextUploadDialog) => set({ showTextUploadDialog }),
    // Without a file, `urlParseHtmlFile` becomes undefined, so closing the dialog also removes the
    // file chosen before.
    setShowUrlParseDialog: (showUrlParseDialog, urlParseHtmlFile) =>
      set({ showUrlParseDialog, urlParseHtmlFile }),
    openUrlParseDialog: (file) => get().setShowUrlParseDialog(true, file),
  };
});

/**
 * Gives at least 1, even for an empty list: 0 and 20 entries make one page, 21 make two.
 */
export function pageCount(total: number): number {
  return Math.max(1, Math.ceil(total / PAGE_SIZE));
}

// The page is not reloaded when the user signs out or into another account, which must not see the old one's data.
useAuthStore.subscribe(({ user }, before) => {
  // Other changes in the account store, under the same login name, keep the loaded data.
  if (user?.loginName === before.user?.loginName) return;
  // Comes first, so that no answer to the previous account's requests is written into the emptied
  // state. `setState` merges, so the actions remain.
  forgetAll();
  useKnowledgeBaseStore.setState(emptyState);
});
