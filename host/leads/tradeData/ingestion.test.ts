import { existsSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { changesOf, ORDINARY_TEXTS } from "../../../e2e/support/ordinaryTexts.ts";
import { ConversationFolders } from "../../conversations/ConversationFolders.ts";
import { TestLeads, temporaryFolder } from "../testing/leadFixtures.ts";
import { ingestMcpResult } from "./ingestMcpResult.ts";
import { normalizerOf } from "./normalizers/normalizerOf.ts";
import { parseStreamedJson } from "./parseAnswers.ts";

function filing() {
  const leads = new TestLeads();
  const folders = new ConversationFolders(temporaryFolder());
  const file = (toolName: string, answer: unknown, query = {}) =>
    ingestMcpResult(leads.access, folders, {
      toolName,
      query,
      conversationId: "chat",
      result: JSON.stringify(answer),
    });
  return { leads, folders, file };
}

const person = { firstName: "Eva", email: "eva@acme.de" };

test.each<[string, string, unknown, object, string[]]>([
  [
    "fields of several values",
    "tavo_search_pro",
    {
      CompanyList: [
        { Website: "www.Acme.de", Email: "a@acme.de; A@acme.de,b@acme.de", Tel: "1;2" },
        { Phone: "3" },
      ],
    },
    {},
    [
      "acme.de | acme.de | web www.Acme.de*, domain acme.de*, email a@acme.de*, email b@acme.de, phone 1;2*, phone 1, phone 2",
    ],
  ],
  [
    "a page on a platform is no web site",
    "tavo_map_pro",
    [
      { Name: "A", Website: "https://m.facebook.com/a" },
      { Name: "B", Website: "fedex.com" },
    ],
    {},
    ["A |  | facebook https://m.facebook.com/a", "B | fedex.com | web fedex.com*, domain fedex.com*"],
  ],
  [
    "a social profile",
    "tavo_sns_search",
    { data: [{ title: "A", url: "acme.de", social_media_url: "https://x.com/a" }] },
    { socialMediaType: "twitter" },
    ["A | acme.de | web acme.de*, domain acme.de*, twitter https://x.com/a*"],
  ],
  [
    "the pages of a domain",
    "sns_domain_query",
    { data: { pages: [{ link: "https://linkedin.com/company/a" }] } },
    { domain: "acme.de" },
    ["acme.de | acme.de | domain acme.de*, web https://acme.de*, linkedin https://linkedin.com/company/a"],
  ],
  [
    "extracted contacts",
    "extract_contacts",
    {
      contacts: [
        { domain: "acme.de", email: "", phone: "7" },
        { domain: "facebook.com", phone: "8" },
      ],
    },
    {},
    ["acme.de | acme.de | domain acme.de*, web https://acme.de*, phone 7*"],
  ],
  [
    "the one domain asked for",
    "contact_by_domains",
    { companyName: "A" },
    { domains: ["acme.de", "www.acme.de"] },
    ["A | acme.de | web https://acme.de*, domain acme.de*"],
  ],
  [
    "one of several domains",
    "contact_by_domains",
    [{ companyName: "B" }, { contacts: [person] }],
    { domains: ["acme.de", "b.de"] },
    ["B |  | "],
  ],
  [
    "a nameless company",
    "contact_by_linkedin",
    { contacts: [person] },
    { universalName: "acme" },
    ["acme |  | "],
  ],
])("%s", (_, tool, payload, query, expected) => {
  const companies = normalizerOf(tool)?.(payload, query as never).companies.map(
    ({ name, domain = "", channels }) => {
      const ways = channels.map(
        ({ namespace, value, isPrimary }) => `${namespace} ${value}${isPrimary ? "*" : ""}`,
      );
      return `${name} | ${domain} | ${ways.join(", ")}`;
    },
  );
  expect(companies).toEqual(expected);
});

test("companies with ordinary texts for names are as many companies, and found by them", async () => {
  const { leads, file } = filing();
  await file("tavo_search_pro", {
    CompanyList: ORDINARY_TEXTS.map((text) => ({ Name: text, Address: text })),
  });
  const stored = leads.rows("SELECT name, address FROM companies ORDER BY id") as string[][];
  for (const column of [0, 1])
    expect(changesOf(stored.map((row) => row[column]))).toStrictEqual({ "    four blanks": "four blanks" });
  const found = ORDINARY_TEXTS.map((text) =>
    leads.names({ query: text }).includes(text.trim()) ? text : "",
  );
  // Among numbers of six digits and more the search looks for a phone's.
  expect(changesOf(found)).toStrictEqual({ "+49 228 1234-0": "", "03/04/2027": "" });
});

test("a stream is read as events, as lines or as one indented value", () => {
  expect(parseStreamedJson('id: 1\ndata: {"a":1}\n\ndata: [DONE]\n')).toEqual({ a: 1 });
  expect(parseStreamedJson('{"a":1}\r\n{"a":2}')).toEqual([{ a: 1 }, { a: 2 }]);
  expect(parseStreamedJson(JSON.stringify({ tags: ["x"] }, null, 2))).toEqual({ tags: ["x"] });
});

test("a company told of twice in a stream is filed once, with each of its people", async () => {
  const { leads, file } = filing();
  const message = (...ContactInfo: object[]) => ({
    data: { company: { companyName: "Acme", domain: "acme.de" }, ContactInfo },
  });
  expect(
    await file("contact_by_domain", [message(person), message(person, { name: "Tom" }, {})]),
  ).toMatchObject({
    summary: { companiesCreated: 1, contactsCreated: 2, contactsUpdated: 0, preview: [{ name: "Acme" }] },
  });
  expect(leads.overview("Acme").company.contactCount).toBe(2);
});

test("customs parties wait once each, with their best address, and without the company asked about", async () => {
  const { file } = filing();
  const list = [
    { importer: "Harbor Inc", exporter: "Rival", importercountrytag: "us" },
    { importer: "HARBOR, INC.", exporter: "Works", importercountrytag: "Austin, TX 78701, USA" },
    { importer: "Works Ltd.", exporter: "Works" },
  ];
  expect(await file("query_exporter", { list }, { exporter: "works ltd" })).toMatchObject({
    candidates: [{ role: "importer", countryCode: "US", province: "TX" }],
  });
});

test("a confirmed buyer has all its shipments, and once it is a customer the next ones are filed without a question", async () => {
  const { leads, file } = filing();
  const list = Array.from({ length: 6 }, (_, index) => ({
    sourceid: `T${index}`,
    importer: index % 2 ? "Harbor Inc" : "HARBOR, INC.",
    exporter: "Works",
    importercountrytag: "us",
    amount: 1_000 * (index + 1),
    amountcurrency: "USD",
  }));
  await file("query_exporter", { list }, { exporter: "works" });
  leads.writeAsAgent("UPDATE agent_lead_customs_candidates SET status = 'confirmed'");
  const [name = ""] = leads.names();
  expect(leads.overview(name).tradeSummary).toMatchObject({
    import_count: 6,
    recorded_amounts: [{ currency: "USD", amount: 21_000 }],
  });

  const later = [
    ...list,
    { ...list[1], sourceid: "T7", amount: 500 },
    { importer: "New Co", exporter: "Works" },
  ];
  expect(await file("query_exporter", { list: later }, { exporter: "works" })).toMatchObject({
    known: [{ companyId: leads.idOf(name), name }],
    candidates: [{ companyName: "New Co" }],
  });
  expect(leads.overview(name).tradeSummary).toMatchObject({
    import_count: 7,
    recorded_amounts: [{ currency: "USD", amount: 21_500 }],
  });
});

test("a saved result is read and removed inside the conversation's folders only", async () => {
  const { leads, folders, file } = filing();
  const [inside, outside] = [folders.outputs("chat"), temporaryFolder()];
  mkdirSync(inside, { recursive: true });
  symlinkSync(outside, join(inside, "link"), "junction");
  writeFileSync(join(inside, "a.json"), '[{"Name":"Inside"}]');
  writeFileSync(join(outside, "a.json"), '[{"Name":"Outside"}]');
  const paths = [join(inside, "a.json"), join(outside, "a.json"), join(inside, "link", "a.json")];
  for (const file_path of paths)
    await file("tavo_map_pro", { saved_to_file: true, file_path, delete_after_ingest: true });
  expect([leads.names(), paths.map(existsSync)]).toEqual([["Inside"], [false, true, true]]);
  expect(leads.rows("SELECT status FROM discovery_runs ORDER BY id").flat()).toEqual([
    "completed",
    "failed",
    "failed",
  ]);
});
