import { create } from "zustand";
import * as api from "../../shared/api/knowledge.ts";
import type {
  KnowledgeDocumentPreview,
  KnowledgeGraph,
  KnowledgeLintReport,
  KnowledgeSearchHit,
  KnowledgeTreeListing,
} from "../../shared/knowledge/records.ts";
import { percentDecoded } from "../../shared/percentDecoded.ts";
import { navigateToChatWithKnowledgeRef } from "../chat/openConversation.ts";
import type { ComposerKnowledgeReference } from "../conversations/chat/pendingInput.ts";
import { callRoute } from "../shell/api/localApi.ts";
import { getTexts } from "../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../shell/i18n/texts/knowledgeBase.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";
import { loadLintReport } from "./health/loadLintReport.ts";
import { categoryPaths, listedDocuments, materialPath, resolveDocumentLink } from "./listing.ts";

const SEARCH_DELAY_MS = 200;
const SEARCH_HITS = 30;

export type KnowledgeTab = "docs" | "graph" | "health";

/** What the host has answered. Neither field is set before the answer has come. */
export interface Asked<Value> {
  value?: Value;
  failure?: string;
}

interface Answers {
  listing: KnowledgeTreeListing;
  document: KnowledgeDocumentPreview;
  hits: KnowledgeSearchHit[];
  graph: KnowledgeGraph;
  lint: KnowledgeLintReport;
}

type KnowledgeState = { [Name in keyof Answers]: Asked<Answers[Name]> } & {
  tab: KnowledgeTab;
  query: string;
  activePath: string | undefined;
};

/** What the knowledge page shows. Kept when the page is closed, so that the user comes back to what he was reading. */
export const useKnowledgeStore = create<KnowledgeState>(() => ({
  tab: "docs",
  query: "",
  activePath: undefined,
  listing: {},
  document: {},
  hits: {},
  graph: {},
  lint: {},
}));

const { getState, setState } = useKnowledgeStore;
const latestQuestions = new Map<keyof Answers, symbol>();
let searchTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Stores the host's answer, and keeps showing the previous one until then. If the same was asked again meanwhile, the
 * answer is dropped.
 */
async function ask<Name extends keyof Answers>(name: Name, question: Promise<Answers[Name]>): Promise<void> {
  const mine = Symbol(name);
  latestQuestions.set(name, mine);
  const answer = await question.then(
    (value) => ({ value }),
    (error) => ({ failure: error instanceof Error ? error.message : String(error) }),
  );
  if (latestQuestions.get(name) === mine) setState({ [name]: answer });
}

function forget(...names: (keyof Answers)[]): void {
  for (const name of names) {
    latestQuestions.delete(name);
    setState({ [name]: {} });
  }
}

const loadListing = () => ask("listing", callRoute(api.listKnowledge, {}));

/**
 * Reads everything anew: the agent or another program may have written since the page was last shown. `link` leads to
 * the page to open, if the user has clicked a link elsewhere, as in a chat.
 */
export async function refreshKnowledge(link?: string): Promise<void> {
  forget("graph", "lint");
  if (getState().listing.failure) forget("listing");
  if (link) {
    setState({ tab: "docs" });
    forget("document");
  }
  await loadListing();
  const { listing, activePath, tab, query } = getState();
  if (!listing.value) return;
  const documents = listedDocuments(listing.value);
  const path = link
    ? (resolveDocumentLink(listing.value, "", link)?.path ?? percentDecoded(link))
    : (documents.find((document) => document.path === activePath) ?? documents[0])?.path;
  if (path) readDocument(path);
  setQuery(query);
  showTab(tab);
}

export function showTab(tab: KnowledgeTab): void {
  setState({ tab });
  const { graph, lint } = getState();
  if (tab === "graph" && !graph.value) loadGraph();
  if (tab === "health" && !lint.value) checkHealth();
}

export function loadGraph(): void {
  forget("graph");
  void ask("graph", callRoute(api.readKnowledgeGraph, {}));
}

export function checkHealth(): void {
  forget("lint");
  void ask("lint", loadLintReport());
}

function readDocument(path: string): void {
  setState({ activePath: path });
  void ask("document", callRoute(api.readKnowledgeDocument, { path }));
}

export function openDocument(path: string): void {
  setState({ tab: "docs" });
  readDocument(path);
}

/** Follows a link inside the page that is being read. If it leads nowhere, nothing happens. */
export function followLink(link: string): void {
  const { listing, document } = getState();
  const currentPath = document.value?.path ?? "";
  const path =
    materialPath(currentPath, link) ??
    (listing.value && resolveDocumentLink(listing.value, currentPath, link)?.path);
  if (path) openDocument(path);
}

export function setQuery(query: string): void {
  clearTimeout(searchTimer);
  setState({ query });
  forget("hits");
  if (!query.trim()) return;
  searchTimer = setTimeout(
    () => ask("hits", callRoute(api.searchKnowledge, { query, maxResults: SEARCH_HITS })),
    SEARCH_DELAY_MS,
  );
}

export async function createCategory(name: string): Promise<void> {
  await callRoute(api.createKnowledgeCategory, { path: name });
  await loadListing();
}

export async function createNote(category: string, name: string, text: string): Promise<void> {
  const texts = getTexts(knowledgeBaseTexts).local;
  // The host would overwrite a page of this name. The list is read anew: the agent may have made one a moment ago.
  const listing = await callRoute(api.listKnowledge, {});
  const title = name.replace(/\.md$/i, "").trim();
  const target = `${category}/${title}.md`.toLowerCase();
  if (listedDocuments(listing).some(({ path }) => path.toLowerCase() === target)) {
    throw new Error(texts.duplicateNote);
  }
  if (!categoryPaths(listing).includes(category))
    await callRoute(api.createKnowledgeCategory, { path: category });
  const { path } = await callRoute(api.createKnowledgeDocument, {
    path: `${category}/${title}`,
    content: [`# ${title}`, "", texts.noteSourceLine, "", text.trim(), ""].join("\n"),
  });
  setQuery("");
  forget("graph", "lint");
  await loadListing();
  openDocument(path);
  useToastStore.getState().addToast({ type: "success", title: texts.noteSaved });
}

export function addToChat(reference: Omit<ComposerKnowledgeReference, "rootPath">): void {
  navigateToChatWithKnowledgeRef({ ...reference, rootPath: getState().listing.value?.rootPath ?? "" });
}
