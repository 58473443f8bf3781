import { describe, expect, test } from "vitest";
import type { LeadCompanyCandidate } from "../ingest/records.ts";
import { DAY, TestLeads } from "../testing/leadFixtures.ts";
import { channel, company, contact } from "../testing/results.ts";

function proposed(leads: TestLeads, rule: string, staleDays?: number) {
  return leads.service.previewCleanup(staleDays).rules.find((each) => each.rule === rule)?.samples ?? [];
}

describe("the rules", () => {
  test("each finds its own cases and spares what somebody has worked on", () => {
    const leads = new TestLeads();
    const old = ["Old", "Old and won", "Old and called"];
    leads.search({
      companies: old.map((name) => company(name, { channels: [channel("email", `${name}@x.de`)] })),
    });
    leads.database.updateCompany(leads.idOf("Old and won"), { lifecycleStatus: "won" });
    leads.database.addFollowup({
      companyId: leads.idOf("Old and called"),
      activityType: "call",
      summary: "Hi",
    });
    leads.database.updateCompany(leads.idOf("Old and called"), { lifecycleStatus: "lost" });
    leads.time += 181 * DAY;
    leads.search({
      companies: [
        company("Shell"),
        company("Customer by name alone"),
        company("Site only", { channels: [channel("website", "site.de")] }),
        company("Address only", { address: "1 Main St" }),
        company("On WhatsApp", { channels: [channel("messaging", "+49170")] }),
        company("On TikTok", { channels: [channel("social", "tiktok.com/@a", { namespace: "tiktok" })] }),
      ],
      contacts: [contact("Eva", company("With people"))],
      shipping: [{ sourceIndex: 0, exporterName: "Shipper", raw: {} }],
    });
    leads.database.updateCompany(leads.idOf("Customer by name alone"), { lifecycleStatus: "following" });
    leads.search({}, { userRequest: "Found nothing" });
    const waiting = { sourceIndex: 0, companyName: "Acme", role: "importer", evidence: [] } as const;
    leads.database.stageCustomsCandidates({ toolName: "query_exporter", query: {} }, [waiting]);

    const names = (rule: string, days?: number) => proposed(leads, rule, days).map(({ name }) => name);
    expect(names("empty")).toEqual(["Shell"]);
    expect(names("unreachable").sort()).toEqual(["Address only", "Shell", "Shipper", "Site only"]);
    expect(proposed(leads, "stale")).toMatchObject([{ name: "Old", detail: "180 天以上未处理" }]);
    expect(names("stale", 182)).toEqual([]);
    expect(proposed(leads, "emptyTasks")).toMatchObject([
      { name: "Found nothing", detail: "状态：completed" },
    ]);
    expect([10, 45.9, 5000, Number.NaN].map((days) => leads.service.previewCleanup(days).staleDays)).toEqual([
      30, 45, 3650, 180,
    ]);

    const job = leads.service.executeCleanup({
      rules: ["empty", "nonsense", "unreachable", "empty", "emptyTasks"],
    });
    expect(job).toMatchObject({
      rules: ["empty", "unreachable", "emptyTasks"],
      message: "已将 4 家企业、1 个搜索任务移入回收站",
    });
    expect(leads.rows("SELECT deletion_reason FROM companies WHERE name = 'Shell'")).toEqual([["空壳企业"]]);
    const again = leads.service.executeCleanup({ rules: ["empty"] });
    expect(again.message).toBe("没有发现符合条件的数据");
    expect(leads.service.previewCleanup()).toMatchObject({
      trashCompanies: 4,
      trashTasks: 1,
      recentJobs: [{ id: again.id }, { id: job.id }],
    });
    expect(() => leads.service.executeCleanup({ rules: ["nonsense"] })).toThrow(
      "At least one cleanup rule is required",
    );
  });

  const berlin = { countryCode: "DE", city: "Berlin" };
  test.each<[string, Partial<LeadCompanyCandidate>, Partial<LeadCompanyCandidate>, string[]]>([
    ["one city", berlin, { countryCode: "de", city: "BERLIN" }, ["B"]],
    [
      "one city, the second better known",
      berlin,
      { ...berlin, channels: [channel("email", "a@b.de")] },
      ["A"],
    ],
    ["one city but two sites", { ...berlin, domain: "a.de" }, { ...berlin, domain: "b.de" }, []],
    [
      "one city but two places on the map",
      { ...berlin, mapPlaceId: "p" },
      { ...berlin, mapPlaceId: "P" },
      [],
    ],
    [
      "two sites at one address",
      { domain: "a.de", address: "1 Main" },
      { domain: "b.de", address: "1 main" },
      ["B"],
    ],
    ["one country, no city", { countryCode: "DE" }, { countryCode: "DE" }, []],
  ])("namesakes with %s", (_, first, second, duplicates) => {
    const leads = new TestLeads();
    leads.search({ companies: [company("A", first), company("B", second)] });
    leads.database.db.exec("UPDATE companies SET normalized_name = 'acme'");
    expect(proposed(leads, "duplicates").map(({ name }) => name)).toEqual(duplicates);
  });

  test("of duplicates the customer stays, however much is known of the other", () => {
    const leads = new TestLeads();
    const known = company("Known", berlin);
    leads.search({ companies: [known, company("Won", berlin)], contacts: [contact("Eva", known)] });
    leads.database.updateCompany(leads.idOf("Won"), { lifecycleStatus: "won" });
    leads.database.db.exec("UPDATE companies SET normalized_name = 'acme'");
    const detail = `保留：Won (${leads.idOf("Won").slice(0, 8)})`;
    expect(proposed(leads, "duplicates")).toEqual([{ id: leads.idOf("Known"), name: "Known", detail }]);
  });
});

describe("the trash", () => {
  test("a job is restored or purged, and then stays so", () => {
    const leads = new TestLeads();
    const { service } = leads;
    leads.search({ companies: [company("Back"), company("Gone")] });
    leads.database.updateCompany(leads.idOf("Back"), { lifecycleStatus: "quoted" });
    const [back, gone] = [leads.trash("Back").id, leads.trash("Gone").id];
    expect(leads.names()).toEqual([]);

    const restored = service.restoreCleanup(back);
    expect(restored).toMatchObject({ status: "restored", restoredAt: leads.time });
    expect(service.purgeCleanup(gone)).toMatchObject({
      status: "purged",
      affectedCompanies: 1,
      restoredAt: null,
    });
    leads.time++;
    expect(service.restoreCleanup(back)).toEqual(restored);
    expect(service.purgeCleanup(gone).status).toBe("purged");
    expect(() => service.purgeCleanup(back)).toThrow("Restored cleanup job cannot be permanently deleted");
    expect(() => service.restoreCleanup(gone)).toThrow("Cleanup job has been permanently deleted");
    expect(() => service.purgeCleanup("unknown")).toThrow("Cleanup job not found");
    expect(leads.names({ status: "quoted" })).toEqual(["Back"]);
    expect(service.trashHistory(1)).toMatchObject([{ id: gone }]);
  });

  test("every company in the trash can be found there, and its batch counts only those that it has", () => {
    const leads = new TestLeads();
    const names = Array.from({ length: 12 }, (_, index) => `Lamps ${index}`);
    leads.search({ companies: names.map((name) => company(name)) });
    const jobs = names.map((name) => leads.trash(name).id);
    const listed = () => leads.service.previewCleanup().recentJobs.map((job) => job.names);
    const inBatch = () => leads.database.querySearchTasks().items.map(({ companyCount }) => companyCount);
    expect([listed(), inBatch()]).toEqual([names.map((name) => [name]).reverse(), []]);
    for (const id of jobs.slice(0, 7)) leads.service.restoreCleanup(id);
    for (const id of jobs.slice(7)) leads.service.purgeCleanup(id);
    expect(inBatch()).toEqual([7]);
  });

  test("a purge takes all that belongs to a company or batch, spares what was found again, and is for good", () => {
    const leads = new TestLeads();
    const { database, service } = leads;
    const doomed = company("Doomed 宏达", { channels: [channel("email", "info@doomed.de")] });
    const parties = { sourceIndex: 0, importerName: doomed.name, exporterName: "Partner", raw: {} };
    leads.search({
      companies: [doomed, company("Found again")],
      contacts: [contact("Eva", doomed, { channels: [channel("email", "eva@doomed.de")] })],
      trades: [parties],
      shipping: [parties],
      snapshots: [{ analysisType: "importer_summary", companyName: doomed.name, metrics: {} }],
    });
    const empty = leads.search({ snapshots: [{ analysisType: "trade_summary", metrics: {} }] });
    leads.search({}, { taskKey: "goes on" });
    const companyId = leads.idOf(doomed.name);
    const contactId = database.queryCompanyContacts(companyId)?.items[0]?.id;
    database.addFollowup({ companyId, contactId, activityType: "call", summary: "Hi", nextFollowupAt: 1 });
    const companyIds = [companyId, leads.idOf("Found again")];
    const selection = database.createSelection({ companyIds, taskId: empty.taskId });
    const campaign = database.createOutreachCampaign(selection.id, "review_first");

    const job = service.executeCleanup({ rules: ["selected", "emptyTasks"], companyIds });
    expect(job).toMatchObject({ affectedCompanies: 2, affectedTasks: 2 });
    leads.search({ companies: [company("Found again")] }, { taskKey: "goes on" });
    service.purgeCleanup(job.id);
    leads.reopen();

    expect(leads.names()).toEqual(["Found again", "Partner"]);
    // The new company may get the row id of the purged one.
    leads.search({ companies: [company("Newcomer")] }, { taskKey: "goes on" });
    expect(["doomed", "宏达", "eva@doomed.de"].flatMap((query) => leads.names({ query }))).toEqual([]);
    const { db } = leads.database;
    const gone = [
      "contacts",
      "entity_channels",
      "channel_search_fts",
      "contact_search_fts",
      "followup_activities",
      "followup_tasks",
    ];
    expect(gone.filter((table) => db.count(table) > 0)).toEqual([]);
    expect([db.count("lead_search_tasks"), db.count("trade_analysis_snapshots")]).toEqual([2, 1]);
    expect(leads.overview("Partner").tradeSummary).toMatchObject({ transaction_count: 1, export_count: 1 });
    expect(leads.rows("SELECT task_id FROM lead_selection_sets")).toEqual([[null]]);
    expect(leads.database.getOutreachCampaign(campaign.id)?.jobs).toMatchObject([
      { companyName: "Found again" },
    ]);
    expect(leads.rows("PRAGMA foreign_key_check")).toEqual([]);
  });

  test("the agent can neither trash more than 2000 at once nor make an empty job", () => {
    const leads = new TestLeads();
    leads.search({ companies: [company("Acme")] });
    const trash = (ids: string[]) => () => leads.service.trashCompaniesByPublicIds(ids);
    const strangers = Array.from({ length: 1999 }, (_, index) => `id-${index}`);
    const acme = leads.idOf("Acme");
    expect(trash([...strangers, acme, "one more"])).toThrow(
      "单次回收不能超过 2000 家（当前 2001 家），请分批执行",
    );
    expect(trash([...strangers, acme, ` ${acme} `])()).toMatchObject({ affectedCompanies: 1 });
    expect(trash([acme])).toThrow("未找到可回收的公司：标识不存在、已合并或已在回收站");
    expect(leads.service.trashHistory()).toHaveLength(1);
  });
});
