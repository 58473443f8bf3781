import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createLeads } from "../../host/leads/createLeads.ts";
import { sqlite3, TestLeads, temporaryFolder } from "../../host/leads/testing/leadFixtures.ts";
import { company } from "../../host/leads/testing/results.ts";
import { updateCompaniesStatus } from "../../shared/api/leads.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { lacks } from "../support/systemPackages.ts";
import { TestHost, until } from "../support/TestHost.ts";
import { turnOf } from "../tools/support/toolCalls.ts";

const NO_DATABASE = "This was a spreadsheet once.\n".repeat(500);

function homeWithLeadFile() {
  const home = temporaryFolder();
  const path = join(home, "data", "leads", "leads.sqlite");
  mkdirSync(dirname(path), { recursive: true });
  return { home, path };
}

async function startIn(home: string): Promise<TestHost> {
  const host = await TestHost.start({ home });
  onTestFinished(async () => void (await host.quit()));
  return host;
}

test.skipIf(lacks("sqlite3"))(
  "a large file is copied while it is written to, and the API keeps answering",
  async () => {
    const { home, path } = homeWithLeadFile();
    const leads = new TestLeads(path);
    const raw = { page: "x".repeat(400_000) };
    leads.search({ companies: Array.from({ length: 250 }, (_, index) => company(`Firm ${index}`, { raw })) });
    const host = await startIn(home);
    const folder = join(dirname(path), "backups");
    const isCopying = () =>
      existsSync(folder) && readdirSync(folder).some((name) => name.startsWith(".leads-"));

    // A write with every answer, far more than ten a second: a copy that starts over at each would never end.
    let answersWhileCopying = 0;
    await until(async () => {
      leads.search({ companies: [company(`Late ${leads.time}`)] });
      const wasCopying = isCopying();
      expect((await host.fetch("/health")).status).toBe(200);
      if (wasCopying && isCopying()) answersWhileCopying++;
      return host.output.includes("[lead-backup] Created ");
    });
    expect(answersWhileCopying).toBeGreaterThan(0);

    const { lastFile } = JSON.parse(readFileSync(join(folder, "manifest.json"), "utf8"));
    const reading = `PRAGMA integrity_check;
    SELECT count(*) FROM agent_lead_companies WHERE name LIKE 'Firm %';
    SELECT count(*) FROM company_search_fts WHERE company_search_fts MATCH 'firm'`;
    expect(sqlite3(join(folder, lastFile), reading).split(/\s+/)).toEqual(["ok", "250", "250"]);
    expect(readdirSync(folder).sort()).toEqual([lastFile, "manifest.json"]);
    expect(await host.quit()).toBe(0);
  },
);

test("with a lead file that is no database the program starts and chats, and leaves the file as it is", async () => {
  const { home, path } = homeWithLeadFile();
  writeFileSync(path, NO_DATABASE);
  const [host, model] = await Promise.all([startIn(home), ModelServer.start()]);
  onTestFinished(() => model.stop());
  await until(() => host.output.includes("[leads] Could not open the lead database"));

  model.play(["Good morning"]);
  const run = await new ChatClient(host, model).say("Hello");
  await run.end();
  expect(run.text).toBe("Good morning");
  expect(readdirSync(dirname(path))).toEqual(["leads.sqlite"]);
  expect(readFileSync(path, "utf8")).toBe(NO_DATABASE);
});

test("after a quit the one file has all customers, for whoever copies it to a new computer", async () => {
  const { home, path } = homeWithLeadFile();
  const [host, model] = await Promise.all([startIn(home), ModelServer.start()]);
  onTestFinished(() => model.stop());
  const insert = "INSERT INTO agent_lead_companies (name, country_code) VALUES ('Nordstern', 'DE')";
  await turnOf(new ChatClient(host, model), model, ["lead_sqlite", { sql: insert }]);
  expect(await host.quit()).toBe(0);
  expect(readdirSync(dirname(path)).filter((name) => name.startsWith("leads.sqlite"))).toEqual([
    "leads.sqlite",
  ]);
  expect(sqlite3(path, "SELECT name FROM agent_lead_companies")).toContain("Nordstern");
});

test("customers that are saved after a search through the folder of their file are there after a restart", async () => {
  const { home, path } = homeWithLeadFile();
  const [host, model] = await Promise.all([startIn(home), ModelServer.start()]);
  onTestFinished(() => model.stop());
  const chat = new ChatClient(host, model);
  const save = (name: string) =>
    turnOf(chat, model, [
      "lead_sqlite",
      { sql: `INSERT INTO agent_lead_companies (name, country_code) VALUES ('${name}', 'DE')` },
    ]);
  await save("Alpha");
  await save("Beta");
  await turnOf(chat, model, ["grep", { pattern: "PO-2291", path: home }]);
  await save("Gamma");
  await host.call(updateCompaniesStatus, { lifecycleStatus: "quoted", companyQuery: {} });
  await save("Delta");
  await host.quit();
  expect(new TestLeads(path).names()).toEqual(["Alpha", "Beta", "Delta", "Gamma"]);
});

test("after a crash, outreach goes on in its conversation, where each mail still meets the send gate", async () => {
  const { home, path } = homeWithLeadFile();
  const leads = new TestLeads(path);
  leads.search({ companies: [company("Acme"), company("Bolt")] });
  const [host, model] = await Promise.all([startIn(home), ModelServer.start()]);
  onTestFinished(() => model.stop());
  const chat = new ChatClient(host, model, { permissionMode: "autonomous" });
  const selection = leads.database.createSelection({ companyQuery: {} });
  const { jobs } = leads.database.createOutreachCampaign(selection.id, "review_first");
  for (const { id } of jobs) leads.database.startOutreachJob(id, chat.conversationId);
  const [first, second] = jobs.map(({ id, companyId }) => ({ job_id: id, company_id: companyId }));

  await host.kill();
  chat.host = await startIn(home);
  const profile = { company_summary: "Sells sofas." };
  const draft = { language: "en", recipient_email: "eva@acme.de", subject: "Sofas", body: "Hello" };
  const [saved, sent] = await turnOf(
    chat,
    model,
    ["lead_outreach_save_result", { ...first, profile, draft }],
    ["email_send", { to: ["eva@acme.de"], subject: "Sofas", text: "Hello" }],
  );
  expect(saved?.text).toContain('"status": "completed"');
  expect(sent?.text).toContain("Error: 本批次选择了先审核再发送，自动发信已被安全策略拦截");
  expect([first, second].map((job) => leads.database.getOutreachJob(String(job?.job_id))?.status)).toEqual([
    "needs_review",
    "failed",
  ]);
});

test("each use of damaged leads tries again; without the API they open at first use, and others may close the file", async () => {
  const { home, path } = homeWithLeadFile();
  writeFileSync(path, NO_DATABASE);
  const leads = createLeads({
    ownsData: true,
    dataDirectory: join(home, "data"),
    services: {},
    fetch,
    secrets: { get: () => null },
    sendMail: () => Promise.reject(new Error("There is no mailbox")),
    notifications: { send: () => {} },
  });
  const mail = {
    recipients: ["eva@acme.de"],
    subject: "Hi",
    text: "Hi",
    hasHtml: false,
    hasAttachments: false,
    isToKnown: false,
  };
  const attempt = () => leads.customerMails.admit("chat", mail, true);
  // As when the computer has no room for one more process.
  const { execPath } = process;
  process.execPath = "";
  await attempt().catch(() => {});
  process.execPath = execPath;
  await expect(attempt()).rejects.toThrow("file is not a database. It has no copy yet");
  const backups = join(dirname(path), "backups");
  const copies = ["leads-2026-02.sqlite", "leads-2026-10.sqlite", "manifest.json"].map((name) =>
    join(backups, name),
  );
  mkdirSync(backups);
  for (const copy of copies) writeFileSync(copy, "");
  await expect(attempt()).rejects.toThrow(`Its latest verified copy is ${copies[1]}`);

  writeFileSync(path, "");
  const [service, again] = await Promise.all([leads.getLeads(), leads.getLeads()]);
  onTestFinished(async () => void (await leads.close?.()));
  expect(again).toBe(service);
  await attempt();

  // Another program that takes itself for the last one at the file deletes the journal.
  readFileSync(path);
  execFileSync("sqlite3", [path, "SELECT * FROM companies"]);
  expect(existsSync(`${path}-wal`)).toBe(true);
});
