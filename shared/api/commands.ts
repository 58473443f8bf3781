import { route } from "./route.ts";

/**
 * The named calls that a page makes beside the routes. The host reports success even for an unknown name, since callers
 * of older commands count on it.
 */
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
  | "restored_files"
  | `secret_${"clear_all" | "damaged_files" | "delete" | "failed_keys" | "get" | "has" | "list" | "set"}`
  | `tavo_provider_${"auth_login" | "auth_logout" | "auth_status" | "fetch_models" | "forget_keys"}`;

/** Contents of which the host keeps copies of the last days, since only the user could enter them again. */
export type GuardedContent = "mailboxes" | "projects" | "signature" | "tasks";

/** A file that was damaged or missing when the host started. */
export interface RestoredFile {
  content: GuardedContent;
  /** The path to which the file was moved, if it was damaged and not missing. */
  keptAt?: string | undefined;
  /**
   * The day of the backup copy that has replaced the file, such as "2026-03-01". Absent if there was no copy, so that
   * the content is lost.
   */
  copyOf?: string | undefined;
}

export const invokeCommand = route<{ cmd: CommandName; args?: Record<string, unknown> }, unknown>(
  "POST",
  "/invoke",
);
