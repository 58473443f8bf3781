/*
 * Lists the names of tools that runs can offer, and reads from a scripted model server which ones
 * were really offered. The lists are blocks of text that become arrays when the module loads.
 * `offeredTools` returns its names sorted, while the lists keep the order in which they are
 * written, so sort a list, or several joined ones, before comparing.
 */
import type { ModelServer } from "./modelServer/ModelServer.ts";

/** What every run can do, in both editions and without a window. */
export const GENERAL_TOOLS = namesIn(`
  read write edit bash grep find ls todo subagent subagent_wait
  memory_add memory_replace memory_remove memory_search session_search skill_manage
  present register_artifact update_board_progress save_agent send_channel_message manage_mcp_server
  clipboard_read clipboard_write system_notify generate_image read_image web_search http_fetch
  knowledge_search knowledge_get knowledge_ingest knowledge_upsert
  knowledge_pending knowledge_mark_processed knowledge_lint knowledge_check_evidence
  wiki_query wiki_read wiki_capture wiki_import wiki_write wiki_ingest_claim wiki_ingest_complete
  wiki_ingest_fail wiki_scaffold wiki_rename wiki_archive wiki_status wiki_migrate wiki_doctor
  email_accounts_list email_account_prepare email_mailboxes_list email_search email_get
  email_mark email_download_attachments email_send email_signature_get email_signature_set`);

export const FOREIGN_TRADE_TOOLS = namesIn(`
  tavo_search_pro tavo_map_pro tavo_sns_search query_hs_product query_importer query_exporter
  query_recent_trade query_trade_intelligence query_shipping contact_by_company extract_contacts
  contact_by_domain contact_by_domains contact_by_linkedin sns_domain_query
  lead_sqlite lead_outreach_save_result lead_outreach_mark_sent lead_trash
  jov_mail_check_credit jov_mail_send jov_mail_get_settings jov_mail_list_records jov_mail_set_settings`);

/** For a run that the window starts in a new conversation. */
export const WINDOW_TOOLS = namesIn("manage_scheduled_task conversation_title_set use_skill skill_view");

/**
 * Has to stay a function declaration: the constants above call it while the module loads, before
 * this point is reached. Without the trim, the line break that opens the longer lists would give
 * an empty first name.
 */
function namesIn(text: string): string[] {
  return text.trim().split(/\s+/);
}

/** The tools of the latest run. */
export function offeredTools({ requests }: ModelServer): string[] {
  // Requests without tools are skipped, so a later one of that kind doesn't hide the run's offer.
  // If there is none with tools, `map` below throws.
  const request = requests.findLast(({ body }) => body.tools);
  const tools = request?.body.tools as { function: { name: string } }[];
  return tools.map((tool) => tool.function.name).sort();
}
