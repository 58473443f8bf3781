// Helpers for the tests of host/leads: a real database file in its own folder, and short ways to write tool results.
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SQLInputValue } from "node:sqlite";
import { onTestFinished } from "vitest";
import type { CompanyQuery } from "../../../shared/leads/companies.ts";
import { openLeadConnection } from "../database/CachedStatementDatabase.ts";
import type { LeadIngestBatch, LeadIngestContext } from "../ingest/records.ts";
import { LeadAccess } from "../LeadAccess.ts";
import { LeadManagementService } from "../LeadManagementService.ts";
import { enableViewWrites } from "../views/enableViewWrites.ts";
import { resultOf } from "./results.ts";

export const DAY = 24 * 60 * 60 * 1000;

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "tavo-leads-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Runs the `sqlite3` program on a file, to see that a program without any of our code can read it. */
export function sqlite3(path: string, sql: string): string {
  return execFileSync("sqlite3", ["-readonly", path, sql], { encoding: "utf8" }).trim();
}

/** A lead database for a test. Its clock stands still until the test changes it or runs a search. */
export class TestLeads {
  readonly path: string;
  time = Date.UTC(2026, 0, 1);
  service: LeadManagementService;
  /** The leads as the rest of the host uses them. */
  access: LeadAccess;

  constructor(path = join(temporaryFolder(), "leads", "leads.sqlite")) {
    this.path = path;
    this.service = new LeadManagementService(path, () => this.time);
    this.access = new LeadAccess(this.service);
    onTestFinished(() => this.close());
  }

  get database() {
    return this.service.database;
  }

  close(): void {
    if (this.database.db.raw().isOpen) this.service.close();
  }

  reopen(): void {
    this.close();
    this.service = new LeadManagementService(this.path, () => this.time);
    this.access = new LeadAccess(this.service);
  }

  /**
   * Moves the clock on by a second and stores the result of a search tool. `context` can name another tool than the
   * yellow-page search.
   */
  search(result: Partial<LeadIngestBatch>, context: Partial<LeadIngestContext> = {}) {
    this.time += 1000;
    return this.database.ingest({ toolName: "tavo_search_pro", query: {}, ...context }, resultOf(result));
  }

  /** The names of the first hundred companies in the list, sorted. */
  names(query: CompanyQuery = {}): string[] {
    const { items } = this.database.queryCompanies({ ...query, limit: 100 });
    return items.map(({ name }) => name).sort();
  }

  /** The public id of a company, even if it is in the trash. */
  idOf(name: string): string {
    const [id] = this.database.db.column<string>("SELECT public_id FROM companies WHERE name = ?", name);
    if (!id) throw new Error(`No company is called ${name}`);
    return id;
  }

  overview(name: string) {
    const overview = this.database.getCompanyOverview(this.idOf(name));
    if (!overview) throw new Error(`${name} is not active`);
    return overview;
  }

  trash(...names: string[]) {
    return this.service.trashCompaniesByPublicIds(names.map((name) => this.idOf(name)));
  }

  /** Writes through the views, as the agent's SQL does. */
  writeAsAgent(sql: string, ...values: SQLInputValue[]): void {
    const agent = openLeadConnection(this.path);
    try {
      const finish = enableViewWrites(agent, () => this.time);
      agent.transaction(() => {
        agent.run(sql, ...values);
        finish();
      });
    } finally {
      agent.close();
    }
  }

  /** Returns each row as a list of its values. */
  rows(sql: string, ...values: SQLInputValue[]): unknown[][] {
    return this.database.db.all<object>(sql, ...values).map(Object.values);
  }
}
