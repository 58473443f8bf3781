import {
  flag,
  type InputSchema,
  lenient,
  makeSchema,
  number,
  text,
  texts,
  type ValueOf,
} from "../../../runtime/loop/inputSchema.ts";
import { toolInput } from "../../../runtime/loop/toolInput.ts";
import { pathParameter } from "../../../runtime/tools/paths.ts";

/** What an action can say, as the model is told of it. */
const PROPERTIES = {
  url: text("目标 URL；waitforurl 时可使用 * 和 ** 通配符。"),
  selector: lenient(text("CSS 选择器，或已知的 @eN 引用。"), { also: ["ref"] }),
  text: text("页面上的文字。"),
  value: lenient(text("要填入、选择或保存的内容。"), { also: ["text"], asWritten: true }),
  key: lenient(text("按键或组合键，例如 Enter、ArrowDown、Control+a。"), { also: ["keys"] }),
  timeoutMs: lenient(
    { type: "integer", minimum: 0, description: "等待时长或超时，单位毫秒。" },
    { also: ["timeout", "ms"] },
  ),
  state: text("load、domcontentloaded 或 networkidle。"),
  storage: { type: "string", enum: ["local", "session"] },
  tab: text("tab_list 返回的标签 ID。"),
  after: text("snapshot 从这个 @eN 之后继续。"),
  interactive: flag("snapshot 默认只列出可操作的元素，false 则列出全部。"),
  clear: flag(),
  fullPage: flag(),
  annotate: flag(),
  direction: { type: "string", enum: ["up", "down", "left", "right"] },
  amount: number(),
  script: text(),
  expression: text(),
  role: text(),
  name: text(),
  label: text(),
  placeholder: text(),
  testId: text(),
  subaction: { type: "string", enum: ["click", "fill", "select", "check", "uncheck", "hover"] },
  files: { type: "array", items: pathParameter("要上传的文件。") },
  source: text("拖拽源，写法同 selector。"),
  target: text("拖拽目标，写法同 selector。"),
  attribute: text(),
  path: pathParameter("产物的输出路径。"),
  format: text(),
} as const satisfies Record<string, InputSchema>;

const parameters = {
  ...PROPERTIES,
  /** What "value" is for a list in which several can be chosen. */
  values: lenient(texts(), { also: ["value", "text"] }),
} as const;

type Property = keyof typeof parameters;

/** The properties that each action takes. It fails without those that bear a "!". */
const ACTIONS = {
  open: "url!",
  navigate: "url!",
  back: "",
  forward: "",
  reload: "",
  snapshot: "interactive selector after",
  diff_snapshot: "",
  click: "selector!",
  dblclick: "selector!",
  hover: "selector!",
  fill: "selector! value!",
  type: "selector! value! clear",
  check: "selector!",
  uncheck: "selector!",
  select: "selector! values!",
  press: "key! selector",
  keyboard: "key!",
  scroll: "direction amount selector",
  scrollintoview: "selector!",
  drag: "source! target!",
  getbyrole: "role! name subaction! value",
  getbytext: "text! subaction! value",
  getbylabel: "label! subaction! value",
  getbyplaceholder: "placeholder! subaction! value",
  getbytestid: "testId! subaction! value",
  wait_ms: "timeoutMs",
  wait_for_load: "state timeoutMs",
  wait_for_selector: "selector! timeoutMs",
  wait_for_text: "text! timeoutMs",
  waitforurl: "url! timeoutMs",
  wait_for_function: "expression! timeoutMs",
  read: "selector",
  get_text: "selector!",
  innertext: "selector!",
  innerhtml: "selector!",
  getattribute: "selector! attribute!",
  isvisible: "selector!",
  isenabled: "selector!",
  ischecked: "selector!",
  get_url: "",
  get_title: "",
  eval: "script!",
  screenshot: "selector fullPage annotate path",
  pdf: "path format",
  upload: "selector! files!",
  download: "selector! path timeoutMs",
  wait_for_download: "path! timeoutMs",
  tab_new: "url",
  tab_list: "",
  tab_switch: "tab!",
  tab_close: "tab",
  storage_get: "storage name",
  storage_set: "storage name! value",
  storage_clear: "storage name",
} satisfies Record<string, string>;

export const BROWSER_ACTIONS = Object.keys(ACTIONS);

export const BROWSER_ACTION_SCHEMA = makeSchema(
  { action: { type: "string", enum: BROWSER_ACTIONS }, ...PROPERTIES },
  ["action"],
);

/** The others are named like their tool. */
const toolNames: Record<string, string> = { navigate: "open", waitforurl: "wait_for_url", keyboard: "press" };

export const TOOL_PREFIX = "agent_browser_";

export type RawAction = Record<string, unknown>;

type Optional =
  | ("value" | "timeoutMs" | "state" | "storage" | "tab" | "after" | "interactive" | "clear" | "fullPage")
  | ("annotate" | "direction" | "amount" | "name" | "path" | "format");

/** What a tool requires is there. */
export type BrowserToolInput = {
  [Name in Exclude<Property, Optional>]: ValueOf<(typeof parameters)[Name]>;
} & { [Name in Optional]?: ValueOf<(typeof parameters)[Name]> | undefined };

export interface BrowserToolCommand {
  toolName: string;
  input: BrowserToolInput;
}

/** Fails for an action that does not exist, and for one that lacks what it needs. */
export function compileAction(action: string, rawAction: RawAction): BrowserToolCommand {
  if (!Object.hasOwn(ACTIONS, action)) throw new Error(`不支持的浏览器动作：${action}`);
  const fields = ACTIONS[action as keyof typeof ACTIONS].split(" ").filter(Boolean);
  const names = fields.map((field) => field.replace("!", "") as Property);
  const schema = makeSchema(
    Object.fromEntries(names.map((name) => [name, parameters[name]])),
    names.filter((name) => fields.includes(`${name}!`)),
  );
  const call = { arguments: rawAction };
  const input = toolInput({ parameters: schema }, call) as unknown as BrowserToolInput;
  return { toolName: TOOL_PREFIX + (toolNames[action] ?? action), input };
}
