import type { BackendToolContext, BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import type { GetLeads } from "../LeadAccess.ts";
import { createLeadOutreachTools } from "./leadOutreachTools.ts";
import { createLeadSqliteTool } from "./leadSqliteTool.ts";
import { createLeadTrashTool } from "./leadTrashTool.ts";

/** The tools with which the agent works on the customer base. They open its file only when they are called. */
export function createLeadTools(run: BackendToolContext, getLeads: GetLeads): BackendToolSpec[] {
  return [
    createLeadSqliteTool(run, getLeads),
    ...createLeadOutreachTools(run, getLeads),
    createLeadTrashTool(getLeads),
  ];
}
