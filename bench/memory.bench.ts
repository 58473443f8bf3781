// Measures what the agent's memory costs a run, and a search through all conversations, beside only reading their
// journals.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { GLOBAL, LESSONS, StateFiles, USER } from "../e2e/memory/memoryScene.ts";
import { ScriptedModel } from "../e2e/support/ScriptedModel.ts";
import { createConversations } from "../host/conversations/createConversations.ts";
import { JOURNAL_NAME } from "../host/conversations/journal/readJournal.ts";
import { createMemoryServices } from "../host/knowledge/memory/createMemoryServices.ts";
import { createSkills } from "../host/skills/createSkills.ts";
import { createSession } from "../runtime/sessions/createSession.ts";
import { SessionStore } from "../runtime/sessions/SessionStore.ts";
import { rightsOf } from "../shared/runRights.ts";
import { compare, median } from "./support/compare.ts";

const TURNS = 30;
/** The number of messages in each conversation, which makes about 130 KB. */
const MESSAGES = 60;
/**
 * The checks below depend on these words. "折叠" has to be found together with "Ningbo", while "退税"
 * and "Rotterdam" must not occur here, or the searches for them would no longer be in vain.
 */
const SENTENCE = "德国客户询问户外折叠椅的报价和交期，we quote FOB Ningbo at 41.50 USD for 2,000 pieces. ";

const home = mkdtempSync(join(tmpdir(), "tavo-bench-"));
const files = new StateFiles(home);
/**
 * `as never` turns off the type check for these options. If `createConversations` comes to need
 * another one, the compiler will not report that it is absent here.
 */
const conversations = createConversations({
  dataDirectory: join(home, "data"),
  homeStateDirectory: files.path(""),
  isConversationRunning: () => false,
} as never);
const skills = createSkills({
  dataDirectory: files.path(""),
  homeStateDirectory: files.path(""),
  pagesFolder: home,
  build: { resources: home },
} as never);
const memory = createMemoryServices({
  agentDirectory: files.path("agent-runtime"),
  conversations,
  manageSkills: skills.manageTool,
});
const workspacePath = join(home, "work", "shop");
const model = new ScriptedModel();

/**
 * The number makes each entry different from the others: `entries(2, "[insight] ")` gives texts
 * that begin with "[insight] 0 " and "[insight] 1 ".
 */
const entries = (count: number, tag = "") =>
  Array.from({ length: count }, (_, n) => `${tag}${n} ${SENTENCE}`);
// The sentence has 69 characters, so the 52, 78 and 78 entries of the first three files come to
// about 15,000, and the 200 lessons to about 16,500 more. `toFirstRequest` expects a prompt of at
// least 16,000, so smaller numbers here may need a lower limit there.
files.fill(USER, entries(52));
files.fill(GLOBAL, entries(78));
files.fill("agent-runtime/project-memory/shop/MEMORY.md", entries(78));
files.fill(LESSONS, entries(200, "[insight] "));

/** Writes `count` conversations and returns the paths of their journals. */
async function makeConversations(count: number): Promise<string[]> {
  // The ids start at 0 in each call. The call for 1,000 conversations therefore writes `chat-0` to
  // `chat-9` again and adds 990 others.
  const ids = Array.from({ length: count }, (_, number) => `chat-${number}`);
  // The lines are made once and written to every conversation, so all journals have the same
  // content. The sentence takes 105 bytes in UTF-8, so 19 of them make about 2 KB for each
  // message, and 60 messages about 120 KB before the JSON around them.
  const lines = Array.from({ length: MESSAGES }, (_, n) => {
    const message = {
      id: `m${n}`,
      role: n % 2 ? "assistant" : "user",
      content: SENTENCE.repeat(19),
      timestamp: n,
    };
    return `${JSON.stringify({ version: 1, eventId: `e${n}`, type: "message.upsert", message })}\n`;
  });
  await conversations.index.replace(
    Object.fromEntries(ids.map((id) => [id, { id, title: id, updatedAt: 1 }])),
  );
  return ids.map((id) => {
    const folder = conversations.folders.of(id);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, JOURNAL_NAME), lines.join(""));
    return join(folder, JOURNAL_NAME);
  });
}

/**
 * Both variants differ only in their extensions, so the difference in time is that of the memory.
 * The store is kept in memory, which leaves writing a session file out of the comparison.
 */
async function openSession(withMemory: boolean) {
  const request = { conversationId: "asking", workspacePath, message: "Hello" };
  const run = { request, rights: rightsOf() };
  const { extensions } = withMemory ? await memory.prepareRun(run as never) : { extensions: [] };
  const store = SessionStore.inMemory(workspacePath);
  return createSession({ store, model: model.model, stream: model.stream, shellPath: undefined, extensions });
}

async function toFirstRequest(withMemory: boolean): Promise<number> {
  const times: number[] = [];
  while (times.length < TURNS) {
    const start = performance.now();
    // Set anew in each pass, so that the function sees the `start` of its own pass. The clock
    // stops when the model is asked, which includes preparing the memory and creating the session
    // but not the answer.
    model.otherwise = ({ systemPrompt = "" }) => {
      times.push(performance.now() - start);
      // Makes sure that the product side really carries the memory. Otherwise a run that silently
      // left it out would look fast.
      if (withMemory && systemPrompt.length < 16_000) throw new Error("The memory is not in the prompt");
      return ["Hello"];
    };
    const session = await openSession(withMemory);
    await session.prompt("Hello");
    const answer = session.messages.at(-1);
    // An error can be recorded in the last message instead of being thrown by `prompt`. Throwing
    // it here keeps a failed run from counting as a measurement.
    if (answer?.role === "assistant" && answer.errorMessage) throw new Error(answer.errorMessage);
  }
  model.requests.length = 0;
  return median(times);
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

try {
  let journals: string[] = [];
  // The order matters: after the loop, `journals` and the index stand for the 1,000 conversations
  // that the search below is measured on.
  for (const count of [10, 1_000]) {
    journals = await makeConversations(count);
    await compare({
      name: `milliseconds to the first model request with full memory and ${count} conversations, beside no memory`,
      atMostMore: 10,
      product: () => toFirstRequest(true),
      baseline: () => toFirstRequest(false),
    });
  }
  // Takes the tool from a session with memory and calls it directly, so that no model request is
  // part of the search time. If the tool were absent, `search` would return undefined and the
  // check below would throw.
  const tool = (await openSession(true)).extensionTool("session_search");
  const search = async (query: string) =>
    JSON.stringify(await tool?.execute("call", { query, limit: 5 }, new AbortController().signal, () => {}));
  // A search that is broken would also find nothing for the queries below, and quickly. So one
  // that must have a hit comes first.
  if (!(await search("折叠")).includes("Ningbo")) throw new Error("The search finds nothing");
  // Without a hit, the limit of 5 results cannot end the search early. One query is Chinese and
  // the other is in Latin letters.
  for (const query of ["退税", "Rotterdam"]) {
    await compare({
      name: `milliseconds to search 1,000 conversations for "${query}" in vain, beside reading their journals`,
      atMost: 2.5,
      product: () => timed(() => search(query)),
      baseline: () =>
        timed(async () => {
          // Reads one journal after another and drops the text, so the baseline is the cost of
          // reading alone.
          for (const journal of journals) await readFile(journal);
        }),
    });
  }
} finally {
  // The memory services are stopped before the folder they work in is deleted.
  await memory.stop();
  rmSync(home, { recursive: true, force: true });
}
