/*
 * Answers three questions about a tool, given its name in lower case: what it is called, what a
 * call does, and which input fields tell what the call is about. The answers come from one
 * constant table through `faceOf`, which tries the tool's own name first and its product name
 * second. The action text prefers the words for the given `action` over the general ones, and the
 * name text falls back on the action text. A lookup ends in `undefined` when the table has nothing
 * to offer, so callers must be ready for that.
 */
import { productToolName } from "../../../shared/toolNames.ts";
import { getLocale } from "../../shell/i18n/language.ts";

/**
 * The order matters, as `inLocale` picks by position. Both places are plain strings, so a swapped
 * pair passes the type check and shows Chinese to English readers. The labels in the tuple have no
 * effect at run time.
 */
type Words = readonly [chinese: string, english: string];

/** How a tool shows in front of the user. */
interface ToolFace {
  /** What it is called; without this, what it does. */
  name?: Words;
  /** What a call does, where a plain "search" or "process" would not tell it. */
  does?: Words;
  /** The same for one `action` of the tool alone. */
  actions?: Readonly<Record<string, Words>>;
  /** Which fields of the input tell what a call is about, the best ones first. */
  about?: readonly string[];
}

/**
 * The nine names stand in order of preference, general search terms before product, company and
 * country. Spreading the two groups gives one flat list. Both `tavo_search_pro` and `search_pro`
 * point to this very array, so a change here reaches both. Case counts: `ProductName` and
 * `productname` are different keys of an input.
 */
export const BUYER_SEARCH_FIELDS = [
  ...["query", "q", "keyword", "keywords", "searchQuery", "text"],
  ...["ProductName", "CompanyName", "CountryTag"],
];

/** By a tool's own name in lower case. */
const FACES: Readonly<Record<string, ToolFace>> = {
  read: { name: ["读取文件", "file read"] },
  write: { name: ["写入文件", "file write"] },
  edit: { name: ["编辑文件", "file edit"] },
  grep: { name: ["搜索文件", "file search"] },
  find: { name: ["查找文件", "file finder"] },
  ls: { name: ["查看目录", "directory listing"], does: ["查看目录", "List a folder"] },
  run_command: { name: ["执行命令", "command"], about: ["command", "cmd", "script"] },
  lead_sqlite: { name: ["线索库读写", "lead database"], does: ["读写客户库", "Use the customer base"] },
  lead_trash: {
    name: ["线索回收站", "lead recycle bin"],
    does: ["处理客户回收站", "Use the recycle bin of customers"],
    actions: {
      trash: ["将客户移入回收站", "Move customers to the recycle bin"],
      restore: ["恢复客户", "Restore customers"],
      history: ["查看客户回收站", "Look into the recycle bin of customers"],
    },
  },
  todo: { name: ["更新任务进度", "task progress"] },
  conversation_title_set: { name: ["命名对话", "conversation name"] },
  mcp: {
    name: ["MCP", "MCP"],
    about: ["tool", "describe", "search", "connect"],
    actions: {
      connect: ["连接 MCP 服务器", "Connect to an MCP server"],
      search: ["查找 MCP 工具", "Look for MCP tools"],
      describe: ["查看 MCP 工具的用法", "Read about an MCP tool"],
    },
  },
  read_image: { name: ["读取图片", "image read"] },
  read_file: { name: ["读取文件", "file read"] },
  write_file: { name: ["写入文件", "file write"] },
  edit_file: { name: ["编辑文件", "file edit"] },
  list_directory: { name: ["查看目录", "directory listing"] },
  web_fetch: { name: ["读取网页", "web fetch"], about: ["url"] },
  http_fetch: { name: ["读取网页", "web fetch"], about: ["url"] },
  web_search: { name: ["搜索网页", "web search"] },
  browser_action: { name: ["操作网页", "web page work"] },
  search_files: { name: ["搜索文件", "file search"], about: ["pattern", "query", "path"] },
  find_files: { name: ["查找文件", "file finder"] },
  manage_scheduled_task: {
    name: ["定时任务", "scheduled task"],
    about: ["name", "task_name", "taskName", "task_id", "taskId"],
  },
  send_channel_message: {
    name: ["发送渠道消息", "channel message"],
    does: ["发送渠道消息", "Send a channel message"],
    about: ["message"],
    actions: { list: ["查看聊天渠道", "List the chat channels"] },
  },
  todo_write: { name: ["更新任务进度", "task progress"] },
  use_skill: { name: ["启用技能", "skill activation"] },
  skill_manage: {
    name: ["管理技能", "skill management"],
    does: ["管理技能", "Manage skills"],
    actions: {
      create: ["创建技能", "Create a skill"],
      edit: ["修改技能", "Change a skill"],
      delete: ["删除技能", "Delete a skill"],
    },
  },
  memory_add: { name: ["保存记忆", "memory store"], does: ["保存记忆", "Remember"], about: ["content"] },
  memory_search: { name: ["搜索记忆", "memory search"], does: ["搜索记忆", "Search the memory"] },
  memory_replace: {
    name: ["更新记忆", "memory update"],
    does: ["更新记忆", "Change a memory"],
    about: ["content"],
  },
  memory_remove: { name: ["删除记忆", "memory delete"], does: ["删除记忆", "Forget"], about: ["old_text"] },
  session_search: {
    name: ["搜索历史会话", "session search"],
    does: ["搜索历史对话", "Search earlier chats"],
  },
  knowledge_search: {
    name: ["搜索知识库", "knowledge search"],
    does: ["搜索知识库", "Search the knowledge base"],
  },
  knowledge_get: {
    name: ["读取知识页面", "knowledge read"],
    does: ["读取知识页面", "Read a knowledge page"],
  },
  knowledge_ingest: { name: ["保存原始资料", "knowledge ingest"], does: ["保存原始资料", "Save a source"] },
  knowledge_upsert: {
    name: ["维护知识页面", "knowledge update"],
    does: ["维护知识页面", "Write a knowledge page"],
  },
  knowledge_pending: {
    name: ["查看待整理资料", "pending knowledge"],
    does: ["查看待整理资料", "List sources to work through"],
  },
  knowledge_mark_processed: {
    name: ["完成知识整理", "knowledge processed"],
    does: ["完成知识整理", "Finish working through sources"],
  },
  knowledge_lint: {
    name: ["检查知识库", "knowledge health check"],
    does: ["检查知识库", "Check the knowledge base"],
  },
  knowledge_check_evidence: {
    name: ["核对知识来源", "knowledge evidence check"],
    does: ["核对知识来源", "Check the evidence"],
  },
  wiki_query: { name: ["搜索 Wiki", "wiki search"], does: ["搜索 Wiki", "Search the wiki"] },
  wiki_read: { name: ["读取 Wiki 页面", "wiki read"] },
  wiki_capture: {
    name: ["投递知识 Capture", "wiki capture"],
    does: ["记下新知识", "Note a finding"],
    about: ["title"],
  },
  wiki_import: { name: ["导入 Wiki 资料", "wiki import"], does: ["导入 Wiki 资料", "Import into the wiki"] },
  wiki_write: {
    name: ["维护 Wiki 页面", "wiki write"],
    does: ["维护 Wiki 页面", "Write a wiki page"],
    about: ["title"],
  },
  wiki_ingest_claim: {
    name: ["认领知识整理任务", "wiki ingest claim"],
    does: ["认领知识整理任务", "Take a finding to work in"],
  },
  wiki_ingest_complete: {
    name: ["完成知识整理任务", "wiki ingest complete"],
    does: ["完成知识整理任务", "Finish working in a finding"],
  },
  wiki_ingest_fail: {
    name: ["记录知识整理失败", "wiki ingest failure"],
    does: ["记录知识整理失败", "Put a finding back"],
  },
  wiki_scaffold: { name: ["初始化 Wiki", "wiki scaffold"], does: ["初始化 Wiki", "Set up the wiki"] },
  wiki_rename: {
    name: ["重命名 Wiki 页面", "wiki rename"],
    does: ["重命名 Wiki 页面", "Rename a wiki page"],
    about: ["new_title"],
  },
  wiki_archive: {
    name: ["归档 Wiki 来源", "wiki source archive"],
    does: ["归档 Wiki 来源", "Archive a wiki source"],
  },
  wiki_status: {
    name: ["查看 Wiki 状态", "wiki status"],
    does: ["查看 Wiki 状态", "Look at the wiki's state"],
  },
  wiki_migrate: {
    name: ["迁移旧知识库", "wiki migration"],
    does: ["迁移旧知识库", "Check for old wiki pages"],
  },
  wiki_doctor: { name: ["检查 Wiki", "wiki doctor"], does: ["检查 Wiki", "Check the wiki"] },
  generate_image: {
    name: ["文生图", "text-to-image generation"],
    does: ["生成图片", "Make a picture"],
    about: ["prompt"],
  },
  email_accounts_list: {
    name: ["查看邮箱账户", "email accounts"],
    does: ["查看邮箱账户", "List mail accounts"],
  },
  email_account_prepare: {
    name: ["配置邮箱账户", "email setup"],
    does: ["配置邮箱账户", "Prepare a mail account"],
    about: ["email"],
  },
  email_mailboxes_list: {
    name: ["查看邮箱文件夹", "email folders"],
    does: ["查看邮箱文件夹", "List mail folders"],
  },
  email_search: {
    name: ["搜索邮件", "email search"],
    does: ["搜索邮件", "Search mail"],
    about: ["subject", "text", "from", "to"],
  },
  email_get: { name: ["读取邮件", "email read"], does: ["读取邮件", "Read a mail"] },
  email_mark: {
    name: ["更新邮件状态", "email status update"],
    does: ["更新邮件状态", "Mark mail as read or unread"],
  },
  email_download_attachments: {
    name: ["下载邮件附件", "email attachment download"],
    does: ["下载邮件附件", "Download attachments"],
    about: ["filename"],
  },
  email_send: {
    name: ["发送邮件", "email send"],
    does: ["发送邮件", "Send a mail"],
    about: ["subject", "to"],
  },
  subagent: { name: ["子代理委托", "subagent delegation"] },
  contact_by_company: {
    name: ["查询联系方式", "contact lookup"],
    does: ["查询联系方式", "Look up contacts"],
    about: ["company", "companyName", "name", "domain", "website", "url"],
  },
  kontiq: { name: ["查询联系方式", "contact lookup"] },
  extract_contacts: {
    name: ["批量提取联系方式", "contact extraction"],
    does: ["提取联系方式", "Extract contacts"],
    about: ["urls"],
  },
  tavo_search_pro: {
    name: ["海外获客搜索引擎", "overseas lead search"],
    does: ["搜索海外客户", "Search for buyers abroad"],
    about: BUYER_SEARCH_FIELDS,
  },
  search_pro: { name: ["海外获客搜索引擎", "overseas lead search"], about: BUYER_SEARCH_FIELDS },
  tavo_sns_search: {
    name: ["社媒搜索", "social search"],
    does: ["搜索社媒", "Search social media"],
    about: ["query", "keyword", "keywords", "platform"],
  },
  sns_search: { name: ["社媒搜索", "social search"] },
  map_pro: { name: ["地图拓客", "map prospecting"] },
  query_hs_product: {
    name: ["查询海关产品", "customs query"],
    does: ["查询海关产品", "Look up customs data"],
    about: ["hsCode", "hs_code", "hs_code_product", "keyword", "product", "query"],
  },
  query_importer: {
    name: ["查询采购商", "importer lookup"],
    does: ["查询采购商", "Look up an importer"],
    about: ["importer", "importercountrytag", "StartDate", "EndDate"],
  },
  query_exporter: {
    name: ["查询供应商", "exporter lookup"],
    does: ["查询供应商", "Look up an exporter"],
    about: ["exporter", "salescountrytag", "StartDate", "EndDate"],
  },
  query_recent_trade: {
    name: ["查询最近交易", "recent trade lookup"],
    does: ["查询最近交易", "Look up recent trade"],
    about: ["importercountrytag"],
  },
  query_trade_intelligence: {
    name: ["贸易情报分析", "trade intelligence"],
    does: ["分析贸易情报", "Analyse trade figures"],
    about: ["productdesc", "importer", "importercountrytag", "salescountrytag", "year"],
  },
  query_shipping: {
    name: ["查询航运信息", "shipping lookup"],
    does: ["查询航运信息", "Look up shipments"],
    about: ["Product_Desc", "HS_Code", "Importer", "Exporter", "RecordType"],
  },
  subagent_wait: { does: ["等待子代理", "Wait for subagents"] },
  present: { does: ["交付文件", "Hand over files"], about: ["files"] },
  register_artifact: { does: ["登记文件", "Register a file"] },
  update_board_progress: { does: ["更新大屏进度", "Update the progress board"] },
  save_agent: { does: ["保存专家", "Save an expert"] },
  clipboard_read: { does: ["读取剪贴板", "Read the clipboard"] },
  clipboard_write: { does: ["复制到剪贴板", "Copy to the clipboard"], about: ["text"] },
  system_notify: { does: ["发送系统通知", "Show a notification"], about: ["message"] },
  manage_mcp_server: {
    does: ["管理 MCP 服务器", "Manage MCP servers"],
    actions: {
      list: ["查看 MCP 服务器", "List MCP servers"],
      add: ["添加 MCP 服务器", "Add an MCP server"],
      remove: ["移除 MCP 服务器", "Remove an MCP server"],
      enable: ["启用 MCP 服务器", "Enable an MCP server"],
      disable: ["停用 MCP 服务器", "Disable an MCP server"],
      test: ["测试 MCP 服务器", "Test an MCP server"],
    },
  },
  skill_view: { does: ["查看技能", "Look at a skill"] },
  skill_propose: { does: ["提议技能", "Propose a skill"] },
  email_signature_get: { does: ["读取邮件签名", "Read the mail signature"] },
  email_signature_set: { does: ["更新邮件签名", "Change the mail signature"] },
  jov_mail_check_credit: { does: ["查询 Jov 邮件额度", "Check the Jov mail credit"] },
  jov_mail_send: { does: ["用 Jov 发送开发信", "Send a mail through Jov"], about: ["subject", "email"] },
  jov_mail_get_settings: { does: ["读取 Jov 邮件设置", "Read the Jov mail settings"] },
  jov_mail_set_settings: { does: ["更新 Jov 邮件设置", "Change the Jov mail settings"] },
  jov_mail_list_records: { does: ["查看 Jov 发送记录", "List mail sent through Jov"] },
  tavo_map_pro: { does: ["查找地图上的客户", "Find buyers on the map"] },
  sns_domain_query: { does: ["查询社媒主页", "Look up social media pages"], about: ["domain"] },
  contact_by_domain: { does: ["查询联系方式", "Look up contacts"], about: ["domain"] },
  contact_by_domains: { does: ["查询联系方式", "Look up contacts"], about: ["domains"] },
  contact_by_linkedin: { does: ["查询联系方式", "Look up contacts"], about: ["universalName"] },
  lead_outreach_save_result: { does: ["保存开发信草稿", "Save an outreach draft"] },
  lead_outreach_mark_sent: { does: ["标记开发信为已发送", "Mark an outreach mail as sent"] },
  read_text_file: { about: ["path"] },
  write_text_file: { about: ["path"] },
  list_dir: { about: ["path"] },
};

/** The first that is known of the tool's own name and of the one under which the product knows it. */
function faceOf<Member extends keyof ToolFace>(leaf: string, member: Member): ToolFace[Member] {
  // Only the table's own keys count. Without this check, a tool called `constructor` would find a
  // function inherited from `Object`. The keys are in lower case and nothing is lowered here, so
  // the caller must pass `leaf` that way. A tool with no entry under either name leaves an empty
  // list. If both names are the same, the entry is merely looked at twice.
  const names = [leaf, productToolName(leaf)].filter((name) => Object.hasOwn(FACES, name));
  // The fallback works per member, not per entry: an own entry that lacks the member asked for
  // lets the product name's entry supply it. `email_signature_get`, say, has `does` but no `name`,
  // so a name could still come from the second entry. Values are taken whole, so two `actions`
  // tables are not merged; the first one hides the second. An empty list or table would count as
  // found, because it is truthy.
  return names.map((name) => FACES[name]?.[member]).find(Boolean);
}

/**
 * Missing words pass through as `undefined`, which lets `toolNameText` go on with `??`. The flag
 * knows just two languages: by default `toolActionText` sets it for `zh-CN` alone, so any other
 * locale gets English.
 */
const inLocale = (words: Words | undefined, chinese: boolean) => words?.[chinese ? 0 : 1];

/** Nothing for a tool that its name explains. */
export function toolActionText(
  leaf: string,
  input?: { action?: unknown },
  chinese = getLocale() === "zh-CN",
): string | undefined {
  // A tool without special actions gets an empty table, so the lookup below finds no match and
  // goes on to `does`. `Object.hasOwn` would throw if it were given `undefined` instead.
  const actions = faceOf(leaf, "actions") ?? {};
  // Without an input or an action this becomes the word "undefined", which is no key in the
  // tables, so the general words are used. Upper and lower case stay as they are: `List` does not
  // match `list`.
  const action = String(input?.action);
  // The words for an action win over the general ones. For `manage_mcp_server` in English, `add`
  // gives "Add an MCP server", while an unlisted `toggle` gives "Manage MCP servers". The check
  // for own keys matters because the action comes from the input of a call: `constructor` would
  // otherwise reach an inherited function instead of a pair of words.
  return inLocale(Object.hasOwn(actions, action) ? actions[action] : faceOf(leaf, "does"), chinese);
}

/**
 * The language is passed in rather than read from the current locale, and it is handed on to the
 * fallback; leaving it out there could answer in another language than the one asked for. A tool
 * with neither a name nor words for what it does, under both of its names, yields `undefined`.
 */
export function toolNameText(leaf: string, chinese: boolean): string | undefined {
  // In English, `write` has a name and gives "file write". `present` has none in its own entry, so
  // unless its product name supplies one the result is "Hand over files". With `undefined` for the
  // input no action matches, so the fallback is the tool's general text, not that of one call.
  return inLocale(faceOf(leaf, "name"), chinese) ?? toolActionText(leaf, undefined, chinese);
}

/**
 * Returns names of fields, not their values; the caller has to look them up in the input and cope
 * with those that are absent. The order carries meaning: for `run_command`, `command` comes before
 * `cmd` and `script`. The list is the table's own array, not a copy, so it must not be changed,
 * which the `readonly` result enforces for typed callers.
 */
export function tellingFields(leaf: string): readonly string[] | undefined {
  return faceOf(leaf, "about");
}
