import { route } from "./route.ts";

/** The named calls that a page makes beside the routes. The host answers one that it does not know with a success. */
export type CommandName =
  | "atomic_write_text"
  | "check_fullscreen"
  | "get_local_ip"
  | "get_trigger_port"
  | "mcp_probe"
  | "mcp_status"
  | `notice_audit_${"aggregate" | "insert" | "query"}`
  | `notice_inbox_${"insert" | "mark_delivered" | "pending"}`
  | "restore_from_backup"
  | `secret_${"clear_all" | "damaged_files" | "delete" | "failed_keys" | "get" | "has" | "list" | "set"}`
  | `tavo_provider_${"auth_login" | "auth_logout" | "auth_status" | "fetch_models" | "forget_keys"}`;

export const invokeCommand = route<{ cmd: CommandName; args?: Record<string, unknown> }, unknown>(
  "POST",
  "/invoke",
);
