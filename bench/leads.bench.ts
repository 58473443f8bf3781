// Measures a customer database of 100,000 companies: lists, adding search results, opening the file, statistics, and
// the preview of a clean-up.
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { encodeCursor } from "../host/leads/database/paging.ts";
import { LeadDatabase } from "../host/leads/LeadDatabase.ts";
import { LeadManagementService } from "../host/leads/LeadManagementService.ts";
import { channel, company, resultOf } from "../host/leads/testing/results.ts";
import type { CompanyQuery } from "../shared/leads/companies.ts";
import { compare } from "./support/compare.ts";
import { wordFor, writeLeadsFile } from "./support/leadsFile.ts";

const folder = mkdtempSync(join(tmpdir(), "tavo-bench-"));
const [largePath, smallPath] = [join(folder, "large.sqlite"), join(folder, "small.sqlite")];
writeLeadsFile(largePath, 100_000);
writeLeadsFile(smallPath, 1000);
/**
 * Replaced near the end by a service with a new connection. The functions that are timed read this
 * variable when they run, so they then use the new one.
 */
let service = new LeadManagementService(largePath);
const small = new LeadDatabase(smallPath);

/** Returns a function that times `work` in milliseconds. */
const timed = (work: () => unknown) => async () => {
  const start = performance.now();
  work();
  return performance.now() - start;
};
/**
 * The yardstick for most comparisons here. NOT INDEXED and the leading % make SQLite read the name
 * of each company, so the time grows with the table and with the speed of the machine.
 */
const scan = timed(() => service.database.db.count("companies NOT INDEXED WHERE name LIKE '%zz%'"));

async function compareLists(when: string): Promise<void> {
  const { db } = service.database;
  // Takes the 81st row from the oldest end. A cursor made from it has only 80 older companies
  // beyond it, so the query has to start far into a list that begins with the newest.
  const nearEnd = db.one<{ updated_at: number; id: number }>(
    "SELECT updated_at, id FROM companies WHERE deleted_at IS NULL AND merged_into_id IS NULL ORDER BY 1, 2 LIMIT 1 OFFSET 80",
  );
  // The result is undefined if there is no such task, which is why the query of the view below
  // turns it into null.
  const [taskId] = db.column<string>("SELECT public_id FROM lead_search_tasks WHERE id = 400");
  // The third value is the limit in scans. At 0.5, a list has to take at most half as long as
  // reading all names, while the lists with 3 may take several times as long.
  const lists: [name: string, query: CompanyQuery, scans: number][] = [
    ["no filter", {}, 0.5],
    ["the last page", { cursor: encodeCursor(nearEnd.updated_at, nearEnd.id) }, 0.5],
    ["status", { status: "candidate" }, 0.5],
    ["country", { country: "us" }, 0.5],
    ["batch", { taskId }, 0.5],
    ["a rare word", { query: wordFor(51_234) }, 0.5],
    ["a Chinese word from the middle of a name", { query: "宏达" }, 0.5],
    ["with e-mail", { hasEmail: true }, 3],
    ["without a web site", { hasWebsite: false }, 3],
    ["with social pages", { hasSocial: true }, 3],
    ["source", { source: "map" }, 3],
    ["the largest source", { source: "decision_maker" }, 3],
    ["region", { region: "austin" }, 3],
    ["a region with an umlaut", { region: "münchen" }, 3],
    ["a common word", { query: "trading" }, 3],
  ];
  for (const [name, query, atMost] of lists) {
    // Called once outside the measurement, to put the number of found companies into the name, and
    // then again in each timed round.
    const page = () => service.database.queryCompanies(query);
    await compare({
      name: `${when}${name} (${page().total} found)`,
      product: timed(page),
      baseline: scan,
      atMost,
    });
  }
  await compare({
    name: `${when}a batch through the agent's view`,
    product: timed(() => db.all("SELECT * FROM agent_lead_task_companies WHERE task_id = ?", taskId ?? null)),
    baseline: scan,
    atMost: 0.5,
  });
}

await compareLists("a page, ");
await compare({
  name: "the statistics",
  product: timed(() => service.database.getStats()),
  baseline: scan,
  atMost: 5,
});
await compare({
  name: "opening the file",
  product: timed(() => new LeadDatabase(largePath).close()),
  baseline: scan,
  atMost: 3,
});
await compare({
  name: "the cleanup preview, beside reading all companies",
  product: timed(() => service.previewCleanup()),
  baseline: timed(() =>
    service.database.db.all(
      `SELECT *, (SELECT count(*) FROM entity_channels WHERE company_id = c.id) AS channels,
         (SELECT count(*) FROM source_records WHERE company_id = c.id) AS sources
       FROM companies c`,
    ),
  ),
  atMost: 0.5,
  rounds: 3,
});

/**
 * Shared by everything that makes companies, so that no round repeats a name, domain or phone
 * number of an earlier one. A repeated company could be merged into a stored one instead of being
 * added, which would be different work.
 */
let lastFound = 0;

function found300() {
  const companies = Array.from({ length: 300 }, () => {
    // Names in random order, so that they are inserted all over the database's indexes, as real ones are.
    const word = `${wordFor(++lastFound * 7919)}n${lastFound}`;
    const domain = `${word}.com`;
    // Three channels for each company, all made from the same counter. The first company gets the
    // phone number +17919, the second +115838.
    const channels = [
      channel("domain", domain),
      channel("email", `info@${domain}`),
      channel("phone", `+1${lastFound * 7919}`),
    ];
    const facts = { domain, countryCode: "US", city: "Austin", address: "1 Harbour Road" };
    return company(`${word} Inc`, {
      ...facts,
      channels,
      raw: { word, ...facts, text: "As it was sent. ".repeat(20) },
    });
  });
  return resultOf({ companies });
}

function ingestInto(database: LeadDatabase) {
  return () => {
    // The companies are made before the clock starts. timed() only returns a function, so the
    // additional pair of parentheses below runs it.
    const result = found300();
    return timed(() =>
      database.ingest({ toolName: "tavo_search_pro", query: { ProductName: "sofas" } }, result),
    )();
  };
}

/**
 * Writes as many new companies as an ingest, into the same large file, but without looking for
 * existing ones. Making the companies and preparing the statements is not timed.
 */
function plainInserts(): Promise<number> {
  const { companies } = found300();
  const file = service.database.db.raw();
  // ?1 is the time and fills three columns. Each plain ? takes the next number, so the other
  // values are 2 to 8, in the order in which run() gets them. The name is passed twice, the second
  // time as the normalized name.
  const addCompany = file.prepare(
    `INSERT INTO companies (created_at, updated_at, last_discovered_at, public_id, name, normalized_name,
       primary_domain, country_code, city, address, source_count) VALUES (?1, ?1, ?1, ?, ?, ?, ?, ?, ?, ?, 1)`,
  );
  const addChannel = file.prepare(
    `INSERT INTO entity_channels (first_seen_at, last_seen_at, raw_value, normalized_value, company_id, namespace, kind)
     VALUES (?1, ?1, ?2, ?2, ?, ?, ?)`,
  );
  // The company's id also serves as the record's index, so the index differs from row to row. All
  // rows join the newest discovery run.
  const addSource = file.prepare(
    `INSERT INTO source_records (run_id, record_kind, source_channel, record_index, company_id, observed_at, payload_json)
     VALUES ((SELECT max(id) FROM discovery_runs), 'plain', 'yellow_page', ?1, ?1, ?, ?)`,
  );
  return timed(() => {
    const now = Date.now();
    // One transaction holds all 1,500 inserts: 300 companies, 900 channels and 300 sources.
    // Without it, SQLite would commit after each statement, and the baseline would mostly measure
    // commits.
    file.exec("BEGIN IMMEDIATE");
    for (const { name, domain = "", countryCode = "", city = "", address = "", channels, raw } of companies) {
      const id = addCompany.run(
        now,
        randomUUID(),
        name,
        name,
        domain,
        countryCode,
        city,
        address,
      ).lastInsertRowid;
      for (const { value, namespace, kind } of channels) addChannel.run(now, value, id, namespace, kind);
      addSource.run(id, now, JSON.stringify(raw));
    }
    file.exec("COMMIT");
  })();
}

/**
 * Bound to the database that is open now, so this can be used only until the service is closed
 * below.
 */
const ingest = { product: ingestInto(service.database), rounds: 9 };
await compare({ name: "ingest of 300, beside plain inserts", ...ingest, baseline: plainInserts, atMost: 2 });
await compare({
  name: "ingest of 300, beside that at 1,000 companies",
  ...ingest,
  baseline: ingestInto(small),
  atMost: 2.5,
});

// Moving companies to the trash makes SQLite collect statistics. Connections opened afterwards plan their queries by
// these, so the lists are measured again.
service.executeCleanup({ rules: ["duplicates", "empty", "unreachable", "emptyTasks"] });
// The old connection is closed before the file is opened again. compareLists takes its connection
// from the service at each call, so the second series runs on the new one.
service.close();
service = new LeadManagementService(largePath);
await compareLists("after a cleanup, ");

service.close();
small.close();
rmSync(folder, { recursive: true });
