/*
 * Fills a home folder with data, overwrites every file found there with garbage, and starts the
 * program on it again. The second start must show its notices, chat, and take the same work once
 * more. At the end the garbage of each file must still be found somewhere, except for files that
 * are made anew. The host is replaced on the way, while one model server serves throughout.
 */
import { globSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { invokeCommand } from "../../shared/api/commands.ts";
import { importKnowledgeFiles, listKnowledge } from "../../shared/api/knowledge.ts";
import { getLeadStats } from "../../shared/api/leads.ts";
import { listMailAccounts, saveMailAccount } from "../../shared/api/mail.ts";
import { readMemoryDocument, saveMemoryDocument } from "../../shared/api/memory.ts";
import { listProjects } from "../../shared/api/projects.ts";
import type { ApiRoute } from "../../shared/api/route.ts";
import { createSchedule, listSchedules } from "../../shared/api/schedules.ts";
import { replaceTodos } from "../../shared/api/todos.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { seedConversations, turn } from "../support/seedConversations.ts";
import { TestHost } from "../support/TestHost.ts";

let model: ModelServer;
let host: TestHost;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

/**
 * Turns a refused call into an exception that names the route, so a call without an expectation
 * still checks that it succeeded.
 */
async function answerOf<Input extends object, Answer>(
  route: ApiRoute<Input, Answer>,
  input: Input,
): Promise<Answer> {
  const answer = await host.call(route, input);
  if (!answer.success) throw new Error(`${route.path}: ${answer.error.message}`);
  return answer.data;
}

/** Something of every domain that keeps files. */
async function work(): Promise<void> {
  await seedConversations(host, [{ id: "pumps", messages: turn(1, "FOB Ningbo") }]);
  const todos = [{ content: "Ask for prices", status: "pending" as const }];
  await answerOf(replaceTodos, { conversationId: "pumps", todos });
  const server = { host: "127.0.0.1", port: 9, secure: false };
  await answerOf(saveMailAccount, { email: "li@example.com", enabled: false, imap: server, smtp: server });
  await answerOf(createSchedule, { name: "Daily", prompt: "Look for buyers" });
  await answerOf(saveMemoryDocument, { category: "user", entries: [{ content: "Sells pumps" }] });
  const price = Buffer.from("Pump P20: 4.20 USD").toString("base64");
  await answerOf(importKnowledgeFiles, { files: [{ filename: "prices.txt", base64: price }] });
  await answerOf(invokeCommand, { cmd: "secret_set", args: { key: "mail", value: "secret" } });
  await answerOf(invokeCommand, { cmd: "notice_audit_insert", args: { entry: { timestamp: 1 } } });
}

function filesBelow(home: string): string[] {
  // Leaves out the window's own data and lock files. The paths are relative to the home, as
  // garbage() and isMadeAnew() use them.
  return globSync("{data,.tavo}/**", { cwd: home, exclude: ["data/window"] })
    .filter((path) => !/\.lock$/.test(path) && statSync(join(home, path)).isFile())
    .sort();
}

/**
 * Holds the file's path, so the damaged content can be recognised wherever the program has moved
 * it.
 */
const garbage = (path: string) => `\u0001 no longer ${path}`;
/** Overviews and caches, which hold nothing of their own. */
const isMadeAnew = (path: string) =>
  /knowledge\/\w+\.md$|-cache\.json$|second-start\.key$|sqlite-(wal|shm)$/.test(path);

test("with every stored file damaged the program starts, the chat works, and the files are kept", async () => {
  host = await TestHost.start();
  await work();
  // Only the user can tell which of its snapshots he wants back.
  await answerOf(getLeadStats, {});
  // Quits before the damage is done, as a running program could write over it or still hold files
  // open.
  await host.quit();
  const { home } = host;
  const damaged = filesBelow(home);
  for (const path of damaged) writeFileSync(join(home, path), garbage(path));

  host = await TestHost.start({ window: "headless", home, env: answeredBy(model) });
  const page = await host.page();
  // Each notice must appear and let itself be closed.
  for (const notice of ["Saved passwords cannot be read", "Some of your data was damaged"]) {
    const alert = page.getByRole("alert").filter({ hasText: notice });
    await alert.getByRole("button", { name: "Close" }).click();
  }
  await connectModel(page);
  model.play(["CIF Hamburg"]);
  await page.locator(".composer-editor").fill("And to Hamburg?");
  await page.locator(".composer-editor").press("Enter");
  await page.locator(".message-list").getByText("CIF Hamburg", { exact: true }).waitFor();
  await work();
  // One and not two: the entry of the first round was lost to the damage, and the second round has
  // added its own. The same holds for the mail account.
  expect(await answerOf(listSchedules, {})).toHaveLength(1);
  expect(await answerOf(listMailAccounts, {})).toHaveLength(1);
  await answerOf(listProjects, {});
  await answerOf(listKnowledge, {});
  await answerOf(readMemoryDocument, { category: "user" });
  await host.quit();

  // Latin-1 can read binary files too, but a path outside ASCII would not match its garbage this
  // way.
  const texts = filesBelow(home).map((path) => readFileSync(join(home, path), "latin1"));
  // Searches all files for each path's garbage, so a copy kept under another name counts as well.
  const lost = damaged.filter((path) => !texts.some((text) => text.includes(garbage(path))));
  expect(lost.filter((path) => !isMadeAnew(path))).toEqual([]);
});
