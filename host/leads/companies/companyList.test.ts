import { describe, expect, test } from "vitest";
import type { CompanyQuery } from "../../../shared/leads/companies.ts";
import { DAY, TestLeads } from "../testing/leadFixtures.ts";
import { channel, company, contact } from "../testing/results.ts";

const HONGDA = "深圳市宏达家具有限公司";
const MULLER = "Müller Möbel GmbH";
const TCL = "TCL（惠州）电器";

test("search finds by any words, in any script, and takes operators as text", () => {
  const leads = new TestLeads();
  const muller = company(MULLER, {
    domain: "mm-berlin.de",
    channels: [channel("phone", "+49 (30) 1234-56")],
  });
  leads.search({
    companies: [
      company(HONGDA),
      company(TCL),
      muller,
      company("Near or Far 24/7"),
      company("株式会社さくら商事"),
    ],
    contacts: [contact("Eva Núñez", muller, { channels: [channel("email", "einkauf@post.example")] })],
  });
  const everyone = leads.names();
  const cases: [string, string[]][] = [
    ["宏达", [HONGDA]],
    ["nunez, Eva post.example", [MULLER]],
    ["家具", [HONGDA]],
    ["家具　“深圳”", [HONGDA]],
    ["宏达 电器", []],
    ["tcl(惠州)", [TCL]],
    ["さくら", ["株式会社さくら商事"]],
    ["muller", [MULLER]],
    ["MÖB mül", [MULLER]],
    ["muller einkauf@post", [MULLER]],
    ["mm-berlin.de", [MULLER]],
    ["https://www.mm-berlin.de/", [MULLER]],
    ["+49 30 123456", [MULLER]],
    ["24/7", ["Near or Far 24/7"]],
    ['"muller', [MULLER]],
    ["muller OR far", []],
    ["NEAR(", ["Near or Far 24/7"]],
    ["name:muller", []],
    ["muller\0möbel - *", [MULLER]],
    ['% _ " \0', everyone],
  ];
  expect(cases.map(([query]) => [query, leads.names({ query })])).toEqual(cases);

  leads.database.updateCompany(leads.idOf(MULLER), { name: "Schmidt" });
  expect([leads.names({ query: "muller" }), leads.names({ query: "schm" })]).toEqual([[], ["Schmidt"]]);
});

test("the region of the last search is told where it says more than a country that is known", () => {
  const leads = new TestLeads();
  const regions = (location: string) => {
    const companies = [company("Known", { countryCode: "DE" }), company("Unknown")];
    leads.search({ companies }, { toolName: "tavo_map_pro", query: { location } });
    const { items } = leads.database.queryCompanies({});
    return Object.fromEntries(items.map(({ name, lastSearchRegion }) => [name, lastSearchRegion]));
  };
  expect(regions("Bayern")).toEqual({ Known: "Bayern", Unknown: "Bayern" });
  expect(regions("德国")).toEqual({ Known: null, Unknown: "德国" });
});

describe("filters", () => {
  const CROWD = Array.from({ length: 250 }, (_, index) => `Crowd ${index}`);

  /** Five companies of note, 250 that share one `updated_at`, one in the trash and one merged. */
  function customerBase() {
    const leads = new TestLeads();
    const { database } = leads;
    const start = leads.time;
    const paris = company("Paris", { countryCode: "FR", province: "Île-de-France", websiteUrl: "paris.fr" });
    const texan = company("Texan", {
      countryCode: "United States",
      channels: [channel("domain", "texan.us")],
    });
    const early = leads.search(
      {
        companies: [
          paris,
          texan,
          company("Trashed", { countryCode: "US" }),
          company("Merged", { countryCode: "US" }),
        ],
      },
      { query: { ProductName: "Garden Chairs" }, userRequest: "find buyers in Europe" },
    );
    leads.time += DAY;
    const ohio = company("Ohio", { countryCode: "us", channels: [channel("mobile", "555 0100")] });
    const social = channel("social", "facebook.com/tom", { namespace: "facebook" });
    const middle = leads.search(
      {
        contacts: [
          contact("Eva", ohio, { channels: [channel("email", "eva@ohio.us")] }),
          contact("Tom", ohio),
          contact("Tom", company("Nowhere"), { channels: [social] }),
        ],
      },
      { toolName: "contact_by_domain" },
    );
    leads.time += DAY;
    const crowd = CROWD.map((name) => company(name, { countryCode: "DE", city: "Köln" }));
    leads.search(
      { companies: [...crowd, paris, company("Canton", { countryCode: "中国" })] },
      { toolName: "tavo_map_pro" },
    );
    const alias = leads.search({}).taskId;
    database.db.exec(`
      UPDATE companies SET merged_into_id = 1 WHERE name = 'Merged';
      UPDATE lead_search_tasks SET merged_into_id = 1 WHERE public_id = '${alias}'`);
    leads.trash("Trashed");
    const call = { activityType: "call", summary: "Spoke" };
    database.addFollowup({ ...call, companyId: leads.idOf("Paris"), nextFollowupAt: leads.time });
    database.addFollowup({ ...call, companyId: leads.idOf("Texan"), nextFollowupAt: leads.time + DAY });
    const selection = database.createSelection({
      companyIds: ["Ohio", "Canton", "Trashed"].map((name) => leads.idOf(name)),
    });
    return { leads, start, early, middle, alias, selection };
  }

  test("the list, its total, a selection and the bulk actions cover the same companies", () => {
    const { leads, start, early, middle, alias, selection } = customerBase();
    const { database, service } = leads;
    const everyone = [...CROWD, "Paris", "Texan", "Ohio", "Nowhere", "Canton"];
    const cases: [CompanyQuery, string[]][] = [
      [{ query: " ", status: "", minContacts: -1, searchedFrom: Number.NaN, followup: "any" }, everyone],
      [{ query: "crowd" }, CROWD],
      [{ status: " following " }, ["Paris", "Texan"]],
      [{ country: " ＵＳＡ " }, ["Texan", "Ohio"]],
      [{ country: "china" }, ["Canton"]],
      [{ country: "de" }, CROWD],
      [{ country: "未知" }, ["Nowhere"]],
      [{ source: "decision_maker" }, ["Ohio", "Nowhere"]],
      [{ toolName: "tavo_search_pro" }, ["Paris", "Texan"]],
      [{ runId: middle.runId }, ["Ohio", "Nowhere"]],
      [{ taskId: early.taskId }, ["Paris", "Texan"]],
      [{ taskId: alias }, ["Paris", "Texan"]],
      [{ taskId: "unknown" }, []],
      [{ keyword: "garden chairs" }, ["Paris", "Texan"]],
      [{ selectionId: selection.id }, ["Ohio", "Canton"]],
      [{ region: "île-DE" }, ["Paris"]],
      [{ region: "KÖLN" }, [...CROWD, "Paris", "Canton"]],
      [{ region: "europe" }, ["Paris", "Texan"]],
      [{ searchedFrom: start + DAY, searchedTo: start + 2 * DAY }, ["Ohio", "Nowhere"]],
      [{ searchedTo: early.searchedAt }, ["Paris", "Texan"]],
      [{ hasWebsite: true }, ["Paris", "Texan"]],
      [{ hasEmail: true, hasPhone: true }, ["Ohio"]],
      [{ hasSocial: true }, ["Nowhere"]],
      [{ hasWebsite: false, hasEmail: false, hasSocial: false }, [...CROWD, "Canton"]],
      [{ minContacts: 2.7 }, ["Ohio"]],
      [{ followup: "done" }, ["Paris", "Texan"]],
      [{ followup: "due" }, ["Paris"]],
      [{ followup: "never", source: "map", country: "fr" }, []],
    ];
    for (const [companyQuery, expected] of cases) {
      const label = JSON.stringify(companyQuery);
      const listed: string[] = [];
      let cursor: string | undefined;
      do {
        const page = database.queryCompanies({ ...companyQuery, cursor });
        expect(page.total, label).toBe(expected.length);
        listed.push(...page.items.map(({ name }) => name));
        cursor = page.nextCursor ?? undefined;
      } while (cursor);
      expect(listed.toSorted(), label).toEqual(expected.toSorted());

      const job = service.executeCleanup({ rules: ["selected"], companyQuery });
      const trashed = database.db.column("SELECT name FROM companies WHERE cleanup_job_id = ?", job.id);
      expect(trashed.sort(), label).toEqual(expected.toSorted());
      service.restoreCleanup(job.id);

      const select = () => database.createSelection({ companyQuery });
      if (expected.length === 0) {
        expect(select, label).toThrow("No companies matched the selection");
        continue;
      }
      const { id, count } = select();
      const both = database.queryCompanies({ ...companyQuery, selectionId: companyQuery.selectionId ?? id });
      expect([count, both.total], label).toEqual([expected.length, expected.length]);
    }
  });

  test("a bulk action leaves out what was unticked, and ticked companies win over the filter", () => {
    const { leads } = customerBase();
    const { database, service } = leads;
    const [ohio, first] = [leads.idOf("Ohio"), leads.idOf("Crowd 0")];
    const allButOne = {
      companyQuery: { country: "de" },
      companyIds: [first],
      excludedCompanyIds: [` ${first} `],
    };
    expect(database.createSelection(allButOne).count).toBe(249);
    expect(service.updateCompaniesStatus("lost", allButOne)).toBe(249);
    expect(service.updateCompaniesStatus("lost", { companyQuery: { country: "de" } })).toBe(1);
    const ticked = {
      companyQuery: {},
      companyIds: [ohio, ohio, leads.idOf("Trashed"), leads.idOf("Merged")],
    };
    expect(database.createSelection(ticked).count).toBe(1);
    expect(service.updateCompaniesStatus("won", ticked)).toBe(1);
    expect(service.executeCleanup({ rules: ["selected"], ...allButOne }).affectedCompanies).toBe(249);

    const selections = database.db.count("lead_selection_sets");
    const nobody = { companyIds: [ohio], excludedCompanyIds: [ohio] };
    expect(() => database.createSelection(nobody)).toThrow("No companies matched the selection");
    expect(database.db.count("lead_selection_sets")).toBe(selections);
    expect(() => service.updateCompaniesStatus("won", nobody)).toThrow("No companies matched the update");
    expect(() => service.updateCompaniesStatus("archived", ticked)).toThrow("Invalid lifecycle status");
  });

  test.each([{}, { source: "map" }])("the pages of %j begin with what changed last", (filter) => {
    const { leads } = customerBase();
    const page = (request: CompanyQuery) => leads.database.queryCompanies({ ...filter, ...request });
    leads.time++;
    leads.database.updateCompany(leads.idOf("Crowd 7"), { industry: "Sofas" });
    expect(page({ cursor: "broken" }).items[0]?.name).toBe("Crowd 7");
    expect([undefined, 5, 33.9, 1000, Number.NaN].map((limit) => page({ limit }).items.length)).toEqual([
      80, 10, 33, 100, 80,
    ]);
    // Crowd 24 and 240 to 249.
    expect(page({ query: "crowd 24", limit: 11 })).toMatchObject({ total: 11, nextCursor: null });
  });

  test("the batch list and the statistics count what is active", () => {
    const { leads, start, early, middle } = customerBase();
    const batches = (query = {}) => leads.database.querySearchTasks(query).items.map(({ title }) => title);
    const [map, lookup, europe] = ["Köln · DE · 地图客户", "US · 决策人客户", "buyers in Europe"];
    expect(batches()).toEqual([map, lookup, europe]);
    expect(
      [{ query: "garden" }, { query: early.taskId }, { region: "EUROPE" }, { startedTo: start + DAY }].map(
        batches,
      ),
    ).toEqual(Array(4).fill([europe]));
    expect([batches({ source: "map" }), batches({ toolName: "contact_by_domain" })]).toEqual([
      [map],
      [lookup],
    ]);
    expect(leads.database.querySearchTasks({ startedFrom: middle.searchedAt }).items).toMatchObject([
      { companyCount: 252, newCompanyCount: 251, contactableCompanyCount: 0, tools: ["tavo_map_pro"] },
      { companyCount: 2, contactCount: 3, contactableCompanyCount: 1, sources: ["decision_maker"] },
    ]);

    leads.trash("Nowhere", "Texan");
    leads.time += DAY;
    const { countryDistribution, ...stats } = leads.database.getStats();
    expect(stats).toEqual({
      companies: 253,
      contacts: 2,
      candidates: 252,
      following: 1,
      dueFollowups: 1,
      discoveryRuns: 4,
      batches: 3,
      sourceDistribution: [
        { source: "map", count: 252 },
        ...Array(2).fill({ source: expect.stringMatching(/^(yellow_page|decision_maker)$/), count: 1 }),
      ],
    });
    expect(countryDistribution).toHaveLength(4);
    expect(countryDistribution[0]).toEqual({ country: "DE", count: 250 });
  });
});
