import { describe, expect, test } from "vitest";
import type { EnrichedCompanyProfile } from "../../../shared/leads/outreach.ts";
import { LeadBackupService } from "../backup/LeadBackupService.ts";
import { TestLeads, temporaryFolder } from "../testing/leadFixtures.ts";
import { channel, company, contact } from "../testing/results.ts";
import { writeVersion5File } from "../testing/writeVersion5File.ts";

async function expectOpenToChangeNothing(leads: TestLeads): Promise<void> {
  const backups = new LeadBackupService({ databasePath: leads.path });
  await backups.runNow();
  leads.time++;
  leads.reopen();
  expect(await backups.runNow()).toMatchObject({ status: "unchanged" });
}

test("a file of version 5 opens as version 9, and a second open changes nothing", async () => {
  const leads = new TestLeads(writeVersion5File(temporaryFolder()));
  const { database } = leads;
  expect(leads.rows("PRAGMA user_version")).toEqual([[9]]);

  expect(leads.overview("Sofa World")).toMatchObject({
    company: {
      address: "1 Main St, Austin, TX 78701",
      countryCode: "US",
      city: "Austin",
      rating: 4.5,
      latitude: null,
      categories: "store,furniture",
      mapPlaceId: "P1",
      updatedAt: 1,
    },
    channels: [
      { value: "512 555 0100", is_primary: 1 },
      { value: "512 555 0101", is_primary: 0 },
    ],
  });
  expect(leads.overview("Table Town").company).toMatchObject({ countryCode: "DE", city: "Bonn" });
  expect(leads.rows("SELECT occupation FROM contacts ORDER BY id")).toEqual([["Buys sofas"], [null]]);
  expect([leads.names({ query: "tab" }), leads.names({ query: "512 555 0101" })]).toEqual([
    ["Table Town"],
    ["Sofa World"],
  ]);

  expect(database.querySearchTasks().items).toMatchObject([
    { id: "run-3", runCount: 1, companyCount: 2, conversationId: null },
    {
      id: "run-1",
      title: "美国的采购商",
      keywords: ["sofas", "sofa.us"],
      region: "美国",
      conversationId: "chat",
      messageId: "m1",
      loopId: "loop",
      runCount: 2,
      companyCount: 1,
      contactCount: 2,
      startedAt: 100,
      completedAt: 210,
    },
  ]);
  expect(leads.names({ taskId: "run-2" })).toEqual(["Sofa World"]);
  expect(
    leads.rows(
      "SELECT task_key, status FROM lead_search_tasks WHERE public_id IN ('run-1', 'run-4') ORDER BY id",
    ),
  ).toEqual([
    ["turn:chat:m1", "completed"],
    ["legacy:run-4", "failed"],
  ]);
  expect(leads.rows("SELECT status FROM discovery_runs WHERE id = 4")).toEqual([["failed"]]);

  await expectOpenToChangeNothing(leads);

  const jobs = leads.service.trashHistory();
  expect(jobs).toMatchObject([{ rules: ["legacyArchivedStatus"], affectedCompanies: 1 }]);
  expect(leads.names()).not.toContain("Shelved");
  leads.service.restoreCleanup(jobs[0]?.id ?? "");
  expect(leads.names({ status: "candidate" })).toEqual(["Shelved", "Sofa World"]);
  // The old tables take all that the new ones do.
  const { id } = leads.database.createSelection({ companyIds: ["sofa"] });
  expect(leads.database.createOutreachCampaign(id, "auto_send_safe").sendMode).toBe("auto_send_safe");
  leads.service.purgeCleanup(
    leads.service.executeCleanup({ rules: ["emptyTasks", "selected"], companyIds: ["sofa"] }).id,
  );
  leads.reopen();
  expect(leads.rows("SELECT public_id FROM lead_search_tasks WHERE public_id = 'run-4'")).toEqual([]);
});

test("a file of version 7 gets only the places that its map companies lack", () => {
  const leads = new TestLeads();
  const onMap = (raw: object) =>
    leads.search({ companies: [company("Acme", { city: "Köln", raw })] }, { toolName: "tavo_map_pro" });
  onMap({ Country: "France" });
  onMap({ Country: "Germany", State: "NRW", City: "Cologne" });
  leads.database.db.exec("PRAGMA user_version = 7");
  leads.reopen();
  expect(leads.overview("Acme").company).toMatchObject({ countryCode: "DE", province: "NRW", city: "Köln" });
});

test("full-text tables that a crash left filled but unmarked do not keep the file shut", () => {
  const leads = new TestLeads();
  leads.search({ companies: [company("Acme")] });
  leads.database.db.exec("DELETE FROM lead_schema_meta");
  leads.reopen();
  expect(leads.names({ query: "acme" })).toEqual(["Acme"]);
});

describe("the repair of customs companies", () => {
  const customs = { toolName: "query_shipping" };

  test("turns country texts into codes, by the shipping record that tells most", async () => {
    const leads = new TestLeads();
    const bill = (externalId: string, Country_of_Importers: string) => ({
      sourceIndex: 0,
      externalId,
      importerName: "Harbor",
      raw: { Country_of_Importers },
    });
    leads.search(
      { shipping: [bill("1", "9 Dock Rd, Tampa, FL 33602, USA"), bill("2", "United States")] },
      customs,
    );
    leads.database.updateCompany(leads.idOf("Harbor"), { countryCode: "somewhere" });
    const withCountries = { Lower: " cn ", Named: "DEU", Lost: "Atlantis", Blank: " " };
    leads.search(
      {
        companies: Object.entries(withCountries).map(([name, countryCode]) => company(name, { countryCode })),
      },
      customs,
    );
    leads.search({ companies: [company("Yellow page", { countryCode: "usa" })] });
    leads.reopen();
    expect(leads.rows("SELECT name, country_code, city, address FROM companies ORDER BY id")).toEqual([
      ["Harbor", "US", "TAMPA", "9 Dock Rd, Tampa, FL 33602, USA"],
      ["Lower", "CN", null, null],
      ["Named", "DE", null, null],
      ["Lost", null, null, "Atlantis"],
      ["Blank", null, null, null],
      ["Yellow page", "US", null, null],
    ]);
    await expectOpenToChangeNothing(leads);
  });

  test("merges namesakes of one country, and keeps what the user did with either", async () => {
    const leads = new TestLeads();
    const { database } = leads;
    const vague = company("ACME", { city: "Austin", channels: [channel("email", "info@acme.us")] });
    const trade = { sourceIndex: 0, importerName: "ACME", raw: {} };
    leads.search({ contacts: [contact("Eva", vague)], trades: [trade] }, customs);
    const apart = [company("Twin", { countryCode: "US" }), company("Twin", { countryCode: "CN" })];
    leads.search({ companies: [company("Acme", { countryCode: "US" }), ...apart] }, customs);
    leads.search({ companies: [company("acme", { countryCode: "CA" })] });
    const [duplicate, kept] = [leads.idOf("ACME"), leads.idOf("Acme")];
    database.addFollowup({
      companyId: duplicate,
      activityType: "call",
      summary: "Sold",
      occurredAt: 5,
      nextFollowupAt: 9,
    });
    database.updateCompany(duplicate, { lifecycleStatus: "won" });
    const selections = [[duplicate], [duplicate, kept]].map(
      (companyIds) => database.createSelection({ companyIds }).id,
    );
    const [job] = database.createOutreachCampaign(selections[0] ?? "", "review_first").jobs;
    database.startOutreachJob(job?.id ?? "", "chat");
    database.saveOutreachResult({
      jobId: job?.id ?? "",
      companyId: duplicate,
      profile: { companySummary: "Sells sofas" } as EnrichedCompanyProfile,
      primaryProduct: null,
      draft: {
        language: "en",
        recipientName: null,
        recipientEmail: null,
        subject: "Hi",
        body: "Hi",
        rationale: null,
      },
      needsReview: false,
    });

    leads.reopen();
    expect(leads.names()).toEqual(["Acme", "Twin", "Twin", "acme"]);
    expect(leads.overview("Acme")).toMatchObject({
      company: {
        lifecycleStatus: "won",
        lastFollowupAt: 5,
        nextFollowupAt: 9,
        followupCount: 1,
        contactCount: 1,
        city: "Austin",
      },
      tradeSummary: { import_count: 1 },
      enrichedProfile: { companySummary: "Sells sofas" },
      outreachDraft: { subject: "Hi" },
    });
    leads.database.markOutreachSent(job?.id ?? "", kept);
    expect(leads.names({ query: "info@acme" })).toEqual(["Acme"]);
    expect(selections.map((selectionId) => leads.names({ selectionId }))).toEqual([["Acme"], ["Acme"]]);
    await expectOpenToChangeNothing(leads);
  });
});

test("countries get their codes and shared addresses are nobody's, while no company is merged or parted", async () => {
  const leads = new TestLeads();
  const names = ["Toko A", "Toko B"];
  leads.search({ companies: names.map((name) => company(name, { countryCode: "ID" })) });
  leads.database.db.exec(`
    UPDATE companies SET country_code = 'Indonesia', primary_domain = 'wa.me' WHERE name = 'Toko A';
    UPDATE companies SET country_code = 'Nowhere', primary_domain = 'toko.id' WHERE name = 'Toko B';
    PRAGMA user_version = 8`);
  leads.reopen();
  expect(leads.rows("SELECT name, country_code, primary_domain FROM companies ORDER BY id")).toEqual([
    ["Toko A", "ID", null],
    ["Toko B", "Nowhere", "toko.id"],
  ]);
  await expectOpenToChangeNothing(leads);
});
