// Measures work on 100,000 companies: the agent's SQL, a change to all of them, the table on the screen. Also extracts
// contacts from web pages that are made to be slow to search.
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { enableCompileCache } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { LeadAccess } from "../host/leads/LeadAccess.ts";
import { LeadManagementService } from "../host/leads/LeadManagementService.ts";
import { LeadSqliteCommandExecutor } from "../host/leads/sql/LeadSqliteCommandExecutor.ts";
import { findContactDetails } from "../host/leads/tradeData/findContactDetails.ts";
import { compare } from "./support/compare.ts";
import { writeLeadsFile } from "./support/leadsFile.ts";
import { openBenchPage } from "./support/openBenchPage.ts";

const PAGE_BYTES = 2_000_000;

/** Returns a function that times `work` in milliseconds. */
const timed = (work: () => unknown) => async () => {
  // Awaiting works for both kinds of `work`: a promise is measured until it settles, and a
  // synchronous function until it returns.
  const start = performance.now();
  await work();
  return performance.now() - start;
};

const extraction = (piece: string) => {
  // `repeat` drops the fraction of its count, so a piece of 3 characters is repeated 666,666 times
  // and gives 1,999,998 bytes. The pieces are plain ASCII, so characters and bytes are the same
  // number. The page is built before the clock starts.
  const page = piece.repeat(PAGE_BYTES / piece.length);
  return timed(() => findContactDetails(page));
};
/**
 * Well-formed markup of nearly the same size as the pages below. The ratio therefore shows what
 * the shape of the text costs, not its length.
 */
const ordinary = extraction(
  '<li class="item"><a href="/chairs/oak-12">Oak chair, 45 cm</a> <b>In stock</b></li>\n',
);
for (const [name, piece] of Object.entries({
  letters: "a",
  digits: "1",
  "grouped digits": "12 ",
  "unclosed tags": "<a <script ",
})) {
  await compare({
    name: `contacts in 2 MB of ${name}`,
    product: extraction(piece),
    baseline: ordinary,
    atMost: 5,
  });
}

const folder = mkdtempSync(join(tmpdir(), "tavo-bench-"));
// The host also does this at its start. The process that runs the agent's SQL starts faster with it.
enableCompileCache(join(folder, "compiled"));
const path = join(folder, "leads.sqlite");
writeLeadsFile(path, 100_000);
const leads = new LeadManagementService(path);
/**
 * The baselines below use the service's own database connection, so both sides work on the same
 * file.
 */
const { db } = leads.database;
const context = {
  conversationId: "bench",
  allowedOutputRoots: async () => [folder],
  signal: new AbortController().signal,
};
/**
 * Creates a new executor for each command, so no measurement profits from an instance that an
 * earlier one has used. The command is passed as JSON behind the program's name, as one line of
 * text.
 */
const ask = (command: object) =>
  new LeadSqliteCommandExecutor(new LeadAccess(leads)).execute(
    `tavo-sqlite ${JSON.stringify(command)}`,
    context,
  );

const oneRow = "SELECT name FROM agent_lead_companies LIMIT 1";
/**
 * Runs in a Node process of its own. With `-e` there is no script path, so `process.argv[1]` is
 * already the path of the database. The query stands between double quotes in this code and must
 * not contain any itself.
 */
const bareRead = `new (require("node:sqlite").DatabaseSync)(process.argv[1], { readOnly: true }).prepare("${oneRow}").get()`;
await compare({
  name: "a query of one row, beside a bare process",
  product: timed(() => ask({ sql: oneRow })),
  baseline: timed(() => execFileSync(process.execPath, ["-e", bareRead, path])),
  atMost: 2.5,
});

const allRows =
  "SELECT company_id, name, country_code, city, website_url, email, phone FROM agent_lead_companies";
let files = 0;
/**
 * Each export gets a new name, `0.csv`, then `1.csv`, so neither side ever overwrites a file. The
 * files must lie in `folder`, the only output root that `context` allows.
 */
const nextFile = () => join(folder, `${files++}.csv`);
await compare({
  name: "an export of all companies",
  product: timed(() => ask({ sql: allRows, output: nextFile() })),
  baseline: timed(() =>
    writeFileSync(
      nextFile(),
      db
        .all<object>(allRows)
        .map((row) => Object.values(row).join(","))
        .join("\r\n"),
    ),
  ),
  atMost: 2,
  rounds: 3,
});

// The two sides write different values, "won" and "lost", so a run that follows one of the other
// side finds no company that already has its status. The empty `companyQuery` sets no condition.
await compare({
  name: "the status of all results",
  product: timed(() => leads.updateCompaniesStatus("won", { companyQuery: {} })),
  baseline: timed(() =>
    db.run(
      "UPDATE companies SET lifecycle_status = 'lost', updated_at = ? WHERE deleted_at IS NULL AND merged_into_id IS NULL",
      Date.now(),
    ),
  ),
  atMost: 3,
  rounds: 3,
});

const { page, close } = await openBenchPage("leadsPage.ts");
/**
 * Becomes part of the expression that the page evaluates, which works because JSON is also a valid
 * JavaScript literal. Both row counts get the same 80 companies, so only `count` differs between
 * them.
 */
const sample = JSON.stringify(leads.database.queryCompanies({ limit: 80 }).items);
for (const action of ["scroll", "tick"]) {
  const withRows = (count: number) => () =>
    page.evaluate<number>(`measure("${action}", ${sample}, ${count})`);
  await compare({
    name: `a ${action} with 5,000 rows, beside 80`,
    product: withRows(5000),
    baseline: withRows(80),
    atMost: 1.25,
  });
}
await close();
// Closes the database before its folder is deleted, since Windows does not delete files that are
// open.
leads.close();
rmSync(folder, { recursive: true });
