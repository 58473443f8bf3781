import { userFolder } from "../../../desktop/system/userFolders.ts";
import { lenient, makeSchema, text } from "../../../runtime/loop/inputSchema.ts";
import { pathParameter } from "../../../runtime/tools/paths.ts";
import { recordOf, recordsIn } from "../../../shared/looseValues.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../../agent/tools/BackendToolSpec.ts";
import type { GetLeads } from "../LeadAccess.ts";

const DESCRIPTION = [
  "读写客户库（SQLite）。",
  "常用视图：agent_lead_companies(company_id, name, country_code, province, city, address, website_url, primary_domain, industry, description, lifecycle_status, email, phone, linkedin, 毫秒时间戳 next_followup_at 和 last_mail_at（本程序最近发信；其他往来用 email_search 查）)、",
  "agent_lead_contacts(contact_id, company_id, name, position, department)、",
  "agent_lead_channels(company_id, contact_id, namespace, kind, value, is_verified)。",
  "其他视图：agent_lead_tasks、agent_lead_task_companies（按 task_id）、agent_lead_selection_companies（按 selection_id）、agent_lead_sources、",
  "agent_lead_followups(company_id, activity_type, result, summary, next_action, next_followup_at, occurred_at；发信自动记入)、agent_lead_outreach（开发信及其状态：draft_status、subject、reason）、agent_lead_customs_candidates。",
  "取值用 params 以 :name 绑定。",
  "只有用户明确同意后才能新增公司，且须先按名称和已知域名或国家查重，再 INSERT INTO agent_lead_companies，省略自动生成的 company_id。",
  "只写入可核实的字段，搜索的目标国家不能当作公司所在地，冲突信息不要覆盖。",
  "导出时填写 output，直接写出 UTF-8 CSV。",
  "禁止访问物理表、DELETE 和修改结构的语句，也不要猜测其他 lead_* 接口。",
].join("");

const UPDATE = /^\s*UPDATE\s+(?<view>\S+)\s+SET\s(?<changes>[\s\S]+?)\sWHERE\s(?<condition>[\s\S]+)$/i;

export function createLeadSqliteTool(
  { request, workspacePath }: BackendToolContext,
  getLeads: GetLeads,
): BackendToolSpec {
  /** By this run: models repeat a call. */
  const inserted = new Set<string>();

  async function run(input: object, signal: AbortSignal): Promise<unknown> {
    const { LeadSqliteCommandExecutor } = await import("../sql/LeadSqliteCommandExecutor.ts");
    const command = `tavo-sqlite ${JSON.stringify(input)}`;
    return new LeadSqliteCommandExecutor(await getLeads()).execute(command, {
      conversationId: request.conversationId,
      allowedOutputRoots: () =>
        Promise.all([workspacePath, userFolder("downloads"), userFolder("desktop"), userFolder("documents")]),
      signal,
    });
  }

  async function replacement(
    { view, changes = "", condition }: Record<string, string>,
    params: Record<string, unknown> = {},
  ) {
    const columns = [...changes.matchAll(/(\w+)\s*=/g)].map(([, column]) => column);
    const company = `SELECT name FROM agent_lead_companies AS owner WHERE owner.company_id = ${view}.company_id`;
    const sql = `SELECT (${company}) AS "of", ${columns.join(", ")} FROM ${view} WHERE ${condition}`;
    // Where this fails the update does, too, and says why.
    const found = await run({ sql, params }, AbortSignal.timeout(10_000)).catch(() => undefined);
    const bound = (changes.match(/(?<=[:$@])\w+/g) ?? []).map((name) => params[name] ?? "");
    return {
      was: recordsIn(recordOf(found).rows)
        .map((row) => Object.values(row).filter(Boolean).join(", "))
        .join("\n"),
      now: [...bound, ...(changes.match(/'[^']+'/g) ?? [])].join("\n"),
    };
  }

  return defineBackendTool({
    name: "lead_sqlite",
    description: DESCRIPTION,
    parameters: makeSchema(
      {
        sql: lenient(text("SQL，使用 :name 参数绑定（如 SELECT ... WHERE company_id = :companyId）"), {
          also: ["query"],
        }),
        params: { type: "object", description: "绑定参数，可选" },
        output: pathParameter("可选 CSV 导出绝对路径", workspacePath),
      },
      ["sql"],
    ),
    reach: ({ sql, params, output }) => {
      const update = UPDATE.exec(sql)?.groups;
      return {
        keeps: /^\s*(INSERT|UPDATE)\b/i.test(sql),
        writes: output ? [output] : [],
        hears: true,
        replaces: update && (() => replacement(update, params)),
      };
    },
    async execute(input, signal) {
      const entry = /^\s*INSERT\b/i.test(input.sql) && JSON.stringify([input.sql, input.params]);
      if (entry && inserted.has(entry))
        return { executed: false, reason: "这次已经写入过同样的内容，没有再写一次" };
      const result = await run(input, signal);
      if (entry) inserted.add(entry);
      return result;
    },
  });
}
