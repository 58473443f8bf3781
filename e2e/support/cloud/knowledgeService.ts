/*
 * Serves knowledge bases, their documents and the search in them over HTTP, while
 * `StoredKnowledge` holds the data and does the reading and searching. Requests pass through
 * nested wrappers: the sign-in check finds the account, then its knowledge, then if needed the
 * base and the document, each step answering with a failure when its target is missing. Handlers
 * therefore deal only with things that exist. The record functions at the end turn stored objects
 * into the field names that go over the wire.
 */
import type { CloudState } from "./cloudState.ts";
import { CREDENTIALS, failure, signedIn, success } from "./envelopes.ts";
import type { ServiceRequest, StandIn } from "./StandIn.ts";
import {
  type StoredBase,
  type StoredDocument,
  type StoredKnowledge,
  sum,
  textSize,
} from "./StoredKnowledge.ts";

/**
 * Limits the chunks that come along with `doc/detail`; the rest are fetched page by page through
 * `doc/chunks`.
 */
const CHUNKS_WITH_DETAIL = 50;
const PAGE = ["PageNum", "PageSize"];

type Answer = (knowledge: StoredKnowledge, request: ServiceRequest) => object;
type BaseAnswer = (base: StoredBase, request: ServiceRequest, knowledge: StoredKnowledge) => object;
type DocumentAnswer = (
  document: StoredDocument,
  base: StoredBase,
  request: ServiceRequest,
  knowledge: StoredKnowledge,
) => object;

/** The cloud knowledge bases: it keeps what it is sent, reads it, cuts it into chunks and finds them again. */
export function serveKnowledge(service: StandIn, state: CloudState): void {
  // The innermost of three layers: `inBase` builds on it and `inDocument` on `inBase`, so no route
  // can reach a base or document without passing the sign-in check.
  const inAccount = (answer: Answer) =>
    signedIn(state, "headers", (account, request) => answer(state.knowledgeOf(account), request));
  const inBase = (answer: BaseAnswer) =>
    inAccount((knowledge, request) => {
      // GET requests carry KbId in the query and POST requests in the body. Merging both lets one
      // wrapper serve either; the body wins if both have it.
      const base = knowledge.base({ ...request.query, ...request.body }.KbId);
      return base ? answer(base, request, knowledge) : failure("知识库不存在");
    });
  const inDocument = (answer: DocumentAnswer) =>
    inBase((base, request, knowledge) => {
      const { DocId } = { ...request.query, ...request.body };
      // The search stays within the base that was named, so a valid DocId sent with another base's
      // KbId is answered as not found.
      const document = base.documents.find(({ id }) => id === DocId);
      return document ? answer(document, base, request, knowledge) : failure("文档不存在");
    });
  const get = (path: string, query: string[], handler: ReturnType<typeof inAccount>) =>
    service.route("GET", `/api/kb/${path}`, { query, headers: CREDENTIALS }, handler);
  const post = (path: string, json: string[], handler: ReturnType<typeof inAccount>) =>
    service.route("POST", `/api/kb/${path}`, { json, headers: CREDENTIALS }, handler);

  // The keyword filter runs before paging, so Total counts the matches and not all bases. Without
  // a keyword, `includes("")` holds for every name and nothing is filtered out.
  get(
    "list",
    [...PAGE, "Keyword?"],
    inAccount(({ bases }, { query }) =>
      pageOf(bases.filter(({ name }) => name.includes(query.Keyword ?? "")).map(baseRecord), query),
    ),
  );
  get(
    "account",
    [],
    inAccount((knowledge) => success(accountRecord(knowledge))),
  );
  post(
    "create",
    ["Name", "Description?"],
    inAccount((knowledge, { body: { Name = "", Description } }) => {
      // Names are compared exactly, so two that differ only in case count as different.
      if (knowledge.bases.some(({ name }) => name === Name)) return failure("已有同名的知识库");
      return success({ KbId: knowledge.addBase(Name, Description).id });
    }),
  );
  post(
    "update",
    ["KbId", "Name", "Description?"],
    inBase((base, { body: { Name = "", Description = "" } }) => {
      Object.assign(base, { name: Name, description: Description });
      return success();
    }),
  );
  post(
    "delete",
    ["KbId"],
    inBase((base, _, { bases }) => {
      bases.splice(bases.indexOf(base), 1);
      return success();
    }),
  );
  post(
    "status",
    ["KbId", "Status"],
    inBase((base, { body }) => {
      // Any value other than "active" disables the base, so no third status can be stored.
      base.status = body.Status === "active" ? "active" : "disabled";
      return success();
    }),
  );

  get(
    "doc/list",
    ["KbId", ...PAGE, "Keyword?"],
    inBase(({ documents }, { query }) =>
      pageOf(documents.filter(({ title }) => title.includes(query.Keyword ?? "")).map(documentRecord), query),
    ),
  );
  // Registered directly because `post` declares a JSON body, while this one is multipart.
  service.route(
    "POST",
    "/api/kb/doc/upload",
    { multipart: ["KbId", "File"], headers: CREDENTIALS },
    async (request) => {
      // The bytes are awaited before `inBase` is entered, because its handlers answer
      // synchronously. The wrapper made on the next line is then called at once with the same
      // request. `body.File` serves as the document's title argument, `files.File` as its content.
      const bytes = await request.files.File?.bytes();
      return inBase((base, { body: { File = "" } }, knowledge) =>
        bytes ? success({ DocId: knowledge.addFile(base, File, bytes).id }) : failure("没有文件"),
      )(request);
    },
  );
  post(
    "doc/upsertText",
    ["KbId", "Title", "Texts", "SourceUrl?"],
    inBase((base, { body }, knowledge) => {
      const { Title = "", Texts, SourceUrl } = body;
      // The declared types prove nothing about parsed JSON, so the list is checked at run time. An
      // empty array passes, since `every` holds for it.
      if (!Array.isArray(Texts) || !Texts.every((text) => typeof text === "string")) return failure("Texts");
      return success({ DocId: knowledge.addTexts(base, Title, Texts, SourceUrl).id });
    }),
  );
  post(
    "doc/delete",
    ["KbId", "DocId"],
    inDocument((document, { documents }) => {
      // `inDocument` has just found the document in this same array, so `indexOf` cannot give -1,
      // with which `splice` would remove the last document instead.
      documents.splice(documents.indexOf(document), 1);
      return success();
    }),
  );
  post(
    "doc/reprocess",
    ["KbId", "DocId"],
    inDocument((document, _base, _request, knowledge) => {
      // The answer does not wait for the reading's result; a client follows it through the Status
      // in the document's record.
      void knowledge.read(document);
      return success();
    }),
  );
  // With 51 chunks the answer holds 50 and HasMoreChunks is true; with exactly 50 it is false.
  get(
    "doc/detail",
    ["KbId", "DocId"],
    inDocument((document) =>
      success({
        ...documentRecord(document),
        CreateTime: document.createdAt,
        SourceUrl: document.sourceUrl,
        Chunks: chunkRecords(document).slice(0, CHUNKS_WITH_DETAIL),
        HasMoreChunks: document.chunks.length > CHUNKS_WITH_DETAIL,
      }),
    ),
  );
  get(
    "doc/chunks",
    ["KbId", "DocId", ...PAGE],
    inDocument((document, _, { query }) => pageOf(chunkRecords(document), query)),
  );

  // This route and `searchAll` differ only in the bases they pass to `hits`: the one named, or all
  // of the account's.
  post(
    "search",
    ["KbId", "Query", "TopK"],
    inBase((base, { body }, knowledge) => hits(knowledge, [base], body)),
  );
  post(
    "searchAll",
    ["Query", "TopK"],
    inAccount((knowledge, { body }) => hits(knowledge, knowledge.bases, body)),
  );
}

/**
 * Pages count from 1: PageNum 2 with PageSize 20 starts at row 20 and ends with row 39. A page
 * past the end gives an empty List, still with the full Total.
 */
function pageOf(rows: readonly object[], { PageNum, PageSize }: Record<string, string>) {
  const start = (Number(PageNum) - 1) * Number(PageSize);
  return success({ List: rows.slice(start, start + Number(PageSize)), Total: rows.length });
}

function hits(
  knowledge: StoredKnowledge,
  bases: readonly StoredBase[],
  { Query = "", TopK }: Record<string, string>,
) {
  // TopK may arrive as a number or as text, whatever the declared type says; `Number` accepts
  // both.
  const found = knowledge.search(bases, Query, Number(TopK));
  return success({
    List: found.map(({ document, content }) => ({
      DocId: document.id,
      Title: document.title,
      Content: content,
    })),
  });
}

/**
 * The limit is kept in megabytes and also given in bytes. With 50 MB used of 200 the percentage is
 * 25; a limit of 0 gives 0 instead of a division by zero.
 */
function accountRecord({ status, expireTime, limitMB, usedMB }: StoredKnowledge) {
  return {
    Status: status,
    ExpireTime: expireTime,
    MaxDataSize: limitMB * 1024 * 1024,
    MaxDataSizeMB: limitMB,
    UsedDataSizeMB: usedMB,
    UsagePercent: limitMB ? (usedMB / limitMB) * 100 : 0,
  };
}

/**
 * Both counts are taken anew for each answer, so they need no upkeep when documents come, go or
 * are read again.
 */
function baseRecord({ id, name, description, status, documents }: StoredBase) {
  return {
    KbId: id,
    Name: name,
    Description: description,
    Status: status,
    DocCount: documents.length,
    ChunkCount: sum(documents.map(({ chunks }) => chunks.length)),
  };
}

/**
 * TextSize stays undefined until the document is ready, and JSON leaves such a field out
 * altogether.
 */
function documentRecord(document: StoredDocument) {
  const { id, title, type, bytes, status, chunks } = document;
  return {
    DocId: id,
    Title: title,
    FileType: type,
    FileSize: bytes.length,
    TextSize: status === "ready" ? textSize(document) : undefined,
    ChunkCount: chunks.length,
    Status: status,
  };
}

/**
 * Numbers start at 1 and are given before any slicing, so the second page of 20 begins with
 * ChunkIndex 21.
 */
function chunkRecords({ chunks }: StoredDocument) {
  return chunks.map((Content, index) => ({ ChunkIndex: index + 1, Content }));
}
