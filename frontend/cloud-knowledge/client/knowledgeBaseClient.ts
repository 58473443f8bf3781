import {
  type AccountApiEnvelope,
  apiUrl,
  envelopeOf,
  authHeaders as headersOf,
} from "../../account/accountClient.ts";
import { useAuthStore } from "../../account/authStore.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import type {
  KbAccountInfo,
  KbChunk,
  KbDocument,
  KbDocumentDetail,
  KbInfo,
  KbPage,
  KbSearchHit,
} from "./records.ts";

const SERVICE_PATH = "/api/kb/";
const TIMEOUT_MS = 30_000;

/** The service answers in this form whatever the HTTP status. Only `Result: true` means success. */
type Answer<Data = unknown> = Promise<AccountApiEnvelope<Data>>;

interface PageQuery {
  PageNum: number;
  PageSize: number;
  Keyword?: string;
}

export const kbApiUrl = (path: string): string => apiUrl(path);

/** Throws while nobody is signed in, so that no request is sent. */
export function authHeaders(): Record<string, string> {
  const { user } = useAuthStore.getState();
  if (!user) throw new Error(getTexts(cloudKnowledgeTexts).service.signedOut);
  return headersOf(user);
}

/** Rejects when no answer comes, with a message for the user. */
async function request<Data>(
  path: string,
  { headers, ...init }: RequestInit = {},
  signal: AbortSignal | null = AbortSignal.timeout(TIMEOUT_MS),
): Answer<Data> {
  const url = kbApiUrl(SERVICE_PATH + path);
  const credentials = authHeaders();
  try {
    const response = await fetch(url, {
      cache: "no-store",
      credentials: "omit",
      signal,
      ...init,
      headers: { ...credentials, ...headers },
    });
    return await envelopeOf<Data>(response);
  } catch (cause) {
    throw new Error(getTexts(cloudKnowledgeTexts).store.networkError, { cause });
  }
}

function get<Data>(path: string, parameters: object = {}): Answer<Data> {
  const given = Object.entries(parameters).filter(([, value]) => (value ?? "") !== "");
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
  return request<Data>(query ? `${path}?${query}` : path);
}

function post<Data>(path: string, body: object): Answer<Data> {
  return request<Data>(path, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  });
}

export const listKnowledgeBase = (query: PageQuery) => get<KbPage<KbInfo>>("list", query);

export const createKnowledgeBase = (details: { Name: string; Description?: string }) =>
  post("create", details);

export const updateKnowledgeBase = (details: { KbId: string; Name: string; Description?: string }) =>
  post("update", details);

export const deleteKnowledgeBase = (KbId: string) => post("delete", { KbId });

/** Unlike the other calls, this one also rejects when the service refuses the change. */
export async function setKnowledgeBaseStatus(KbId: string, Status: KbInfo["Status"]): Promise<void> {
  const { Result, MessageText } = await post("status", { KbId, Status });
  if (Result !== true) throw new Error(String(MessageText || "The service refused the change"));
}

export const listDocuments = (query: PageQuery & { KbId: string }) =>
  get<KbPage<KbDocument>>("doc/list", query);

/** Has no time limit: the file may have 20 MB, and the network may be a hotel's. */
export function uploadDocument(KbId: string, file: File): Answer {
  const body = new FormData();
  body.append("KbId", KbId);
  body.append("File", file);
  return request("doc/upload", { method: "POST", body }, null);
}

export const deleteDocument = (KbId: string, DocId: string) => post("doc/delete", { KbId, DocId });

export const reprocessDocument = (KbId: string, DocId: string) => post("doc/reprocess", { KbId, DocId });

export const getDocumentDetail = (KbId: string, DocId: string) =>
  get<KbDocumentDetail>("doc/detail", { KbId, DocId });

export const getDocumentChunks = (KbId: string, DocId: string, PageNum: number, PageSize: number) =>
  get<{ List?: KbChunk[] }>("doc/chunks", { KbId, DocId, PageNum, PageSize });

/** Each text becomes a section of the document. */
export const upsertText = (document: { KbId: string; Title: string; Texts: string[]; SourceUrl?: string }) =>
  post("doc/upsertText", document);

export const searchKnowledgeBase = (search: { KbId: string; Query: string; TopK: number }) =>
  post<{ List?: KbSearchHit[] }>("search", search);

/** Searches all knowledge bases of the account, also those that are switched off. */
export const searchAllKnowledgeBase = (search: { Query: string; TopK: number }) =>
  post<{ List?: KbSearchHit[] }>("searchAll", search);

export const fetchKbAccount = () => get<KbAccountInfo>("account");
