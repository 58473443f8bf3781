import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  changeConversationIndex,
  materializeConversationFiles,
  resolveConversationOutputs,
} from "../../shared/api/conversations.ts";
import { readDir } from "../../shared/api/files.ts";
import { listSchedules } from "../../shared/api/schedules.ts";
import { openExternal } from "../../shared/api/shell.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { NetworkDrive } from "../support/NetworkDrive.ts";
import { TestHost } from "../support/TestHost.ts";

const canMount = NetworkDrive.canMount();
const drive = new NetworkDrive();
let model: ModelServer;
let host: TestHost;

beforeAll(async () => {
  if (!canMount) return;
  await drive.fallSilent();
  model = await ModelServer.start();
  host = await TestHost.start();
});
afterAll(async () => {
  drive.remove();
  await host?.dispose();
  await model?.stop();
});

test.runIf(canMount)("a drive that does not answer holds up only the chats that work there", async () => {
  const away = new ChatClient(host, model, { workspacePath: join(drive.folder, "orders") });
  const explorer = Array.from({ length: 12 }, (_, number) =>
    host.call(readDir, { path: join(drive.folder, `${number}`) }),
  );
  const failing = away.say("What is new?");
  model.play(["Good morning"]);
  const here = await new ChatClient(host, model).say("Hello");
  await here.end();
  expect(here.text).toBe("Good morning");

  const events = await (await failing).end();
  expect(events.at(-1)).toMatchObject({ type: "RUN_ERROR", message: expect.stringContaining(drive.folder) });
  for (const answer of await Promise.all(explorer)) {
    expect(answer).toMatchObject({ success: false, error: { key: "files.unreachable" } });
  }
});

test.runIf(canMount)("the files that chats name there hold up nothing else", async () => {
  const chats = Array.from({ length: 8 }, (_, number) => ({
    conversationId: `away-${number}`,
    workspacePath: join(drive.folder, `customer ${number}`),
  }));
  const entry = { createdAt: 1, updatedAt: 1, messageCount: 1 };
  const entries = chats.map(({ conversationId: id, workspacePath }) => [
    id,
    { ...entry, id, title: id, workspacePath },
  ]);
  await host.call(changeConversationIndex, { entries: Object.fromEntries(entries), removed: [] });
  const shown = chats.map((chat) =>
    host.call(resolveConversationOutputs, {
      items: Array.from({ length: 8 }, (_, number) => ({ ...chat, originalPath: `quote ${number}.xlsx` })),
    }),
  );
  const filePath = join(drive.folder, "catalogue.pdf");
  const attached = host.call(materializeConversationFiles, {
    conversationId: "here",
    files: [{ id: "a", name: "catalogue.pdf", mode: "copy", kind: "file", filePath }],
  });
  expect(await host.call(readDir, { path: host.home })).toMatchObject({ success: true });
  expect(await attached).toMatchObject({ success: false, error: { key: "files.unreachable" } });
  for (const answer of await Promise.all(shown)) {
    expect(answer).toMatchObject({ data: { results: Array(8).fill({ status: "missing" }) } });
  }
});

test.runIf(canMount)("what the agent reads or the user opens there holds up nothing else", async () => {
  const file = join(drive.folder, "offer.txt");
  const opening = host.call(openExternal, { url: file });
  model.play([{ toolCall: "read", arguments: { path: file } }], ["It is not there"]);
  const run = await new ChatClient(host, model).say("Read the offer");
  await run.end();
  expect(run.text).toBe("It is not there");
  expect(run.events).toContainEqual(
    expect.objectContaining({ type: "TOOL_CALL_RESULT", content: expect.stringContaining(file) }),
  );
  expect(await opening).toMatchObject({ success: false, error: { key: "files.unreachable" } });
});

test.runIf(canMount)(
  "what the user has changed there and not saved keeps the agent from no other file",
  async () => {
    const edits = join(host.dataDirectory, "unsaved-edits");
    mkdirSync(edits);
    writeFileSync(
      join(edits, "1.json"),
      JSON.stringify({ path: join(drive.folder, "prices.xlsx"), content: "" }),
    );
    const path = join(host.home, "offer.txt");
    model.play([{ toolCall: "write", arguments: { path, content: "12.40" } }], ["Written"]);
    await (await new ChatClient(host, model).say("Write the offer")).end();
    expect(readFileSync(path, "utf8")).toBe("12.40");
  },
);

test.runIf(canMount)("a scheduled task whose folder lies there keeps no other from running", async () => {
  const task = { prompt: "Report", schedule: { frequency: "daily" }, status: "active", runs: [] };
  const tasks = {
    away: { ...task, id: "away", name: "Orders", workspacePath: join(drive.folder, "reports") },
    here: { ...task, id: "here", name: "Mail", workspacePath: join(host.home, "reports") },
  };
  writeFileSync(join(host.dataDirectory, "scheduled-tasks.json"), JSON.stringify(tasks));
  const next = expect.any(Number);
  expect(await host.call(listSchedules, {})).toMatchObject({
    data: [
      { id: "away", nextRunAt: next },
      { id: "here", nextRunAt: next },
    ],
  });
});
