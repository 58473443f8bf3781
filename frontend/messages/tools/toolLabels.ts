import { productToolName } from "../../../shared/toolNames.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { browserSteps } from "./browserSteps.ts";
import { toolActionText } from "./toolActions.ts";
import {
  BUYER_SEARCH_FIELDS,
  pickFirstText,
  type ToolInput,
  toolOneLineSummary,
  toolSubject,
} from "./toolInput.ts";
import { getFriendlyToolName, isMcpToolName, toolLeafName } from "./toolNames.ts";

export type ToolStatus = "running" | "error" | "done";

const LEAD_SEARCH_MAX_CHARACTERS = 60;

const texts = () => getI18n().chatExtras.tool;

/** One line that says what a call does, has done, or failed to do. */
export function toolInlineLabel(name: string, input: ToolInput, status: ToolStatus): string {
  const leaf = toolLeafName(name, "").toLowerCase();
  if (leaf === "todo" || leaf === "todo_write") return todoLabel(leaf, input, status);
  if (leaf === "manage_scheduled_task") return scheduledTaskLabel(input, status);
  if (leaf === "browser_action") return format(texts().browser[status], { steps: browserSteps(input) });
  if (isConversationTitleTool(name)) return texts().conversationTitle[status];
  if (isSkillActivationTool(name)) {
    return format(texts().skill[status], { suffix: nameSuffix(skillNameOf(input)) });
  }
  if (name === "mcp" && !input?.tool) return gatewayLabel(input, status);
  const does = isMcpToolName(name) ? undefined : toolActionText(leaf, input);
  if (does)
    return [actionWord(does, status), toolSubject(name, input)].filter(Boolean).join(texts().detailSeparator);
  const action = toolActionWord(name, status);
  const summary = toolOneLineSummary(name, input);
  const displayName = getFriendlyToolName(name);
  if (!summary) return `${action} ${displayName}`;
  if (!isMcpToolName(name) || summary === displayName) return `${action} ${summary}`;
  return `${action} ${displayName}${texts().detailSeparator}${summary}`;
}

/**
 * Describes a call of the `mcp` tool that only looks for a server or for its tools. The host calls a server
 * "tavo_<name>_<code>", of which only the name is shown. A name without Latin letters becomes "server" there, which is
 * left out.
 */
function gatewayLabel(input: ToolInput, status: ToolStatus): string {
  const action = ["describe", "search", "connect"].find((each) => input?.[each]);
  const subject = toolSubject("mcp", input).replace(/^tavo_(?:server|(.+))_[\da-f]{10}$/, "$1");
  const does = toolActionText("mcp", { action }) ?? getFriendlyToolName("mcp");
  return [actionWord(does, status), subject].filter(Boolean).join(texts().detailSeparator);
}

/** One line about the tool call that is running now. */
export function toolActivityLabel(name: string, input: ToolInput): string {
  const leaf = toolLeafName(name, "").toLowerCase();
  if (leaf !== "tavo_search_pro" && leaf !== "search_pro") return toolInlineLabel(name, input, "running");
  const { withQuery, generic } = texts().leadSearch;
  const query = pickFirstText(input, BUYER_SEARCH_FIELDS);
  if (!query) return generic;
  const isLong = query.length > LEAD_SEARCH_MAX_CHARACTERS;
  return format(withQuery, { query: isLong ? `${query.slice(0, LEAD_SEARCH_MAX_CHARACTERS)}…` : query });
}

function toolActionWord(name: string, status: ToolStatus): string {
  const leaf = productToolName(toolLeafName(name, "").toLowerCase());
  return actionWord(texts().verbs[toolVerbKey(leaf, isMcpToolName(name))], status);
}

function actionWord(verb: string, status: ToolStatus): string {
  const { running, notCompleted, done } = texts();
  return format({ running, error: notCompleted, done }[status], { verb });
}

type VerbKey = "mcp" | "read" | "search" | "write" | "list" | "command" | "contact" | "edit" | "generic";

export function toolVerbKey(leaf: string, isMcp: boolean): VerbKey {
  if (isMcp) return "mcp";
  if (leaf.includes("fetch")) return "read";
  const verbs = ["read", "search", "write", "list", "command", "contact", "edit"] as const;
  return verbs.find((verb) => leaf.includes(verb)) ?? "generic";
}

export function isSkillActivationTool(name: string | undefined): boolean {
  return toolLeafName(name, "").toLowerCase() === "use_skill";
}

export function skillNameOf(input: ToolInput): string {
  return pickFirstText(input, ["skill_name", "skillName", "name"]).replace(/^\/+/, "");
}

export function isConversationTitleTool(name: string | undefined): boolean {
  return toolLeafName(name, "").toLowerCase() === "conversation_title_set";
}

function nameSuffix(name: string): string {
  return name && format(texts().nameSuffix, { name });
}

function actionOf(input: ToolInput): string {
  return lowerCaseText(input?.action);
}

function lowerCaseText(value: unknown): string {
  return typeof value === "string" ? value.trim().toLowerCase() : "";
}

function todoLabel(leaf: string, input: ToolInput, status: ToolStatus): string {
  const { todo } = texts();
  const action = actionOf(input);
  if (leaf === "todo_write" || !action) {
    const todos = input?.todos;
    const count = Array.isArray(todos) ? format(todo.countSuffix, { count: todos.length }) : "";
    return format(todo.updateList[status], { count });
  }
  const target = nameSuffix(todoTarget(input));
  switch (action) {
    case "list":
    case "clear":
      return todo[action][status];
    case "create":
    case "add":
      return format(todo.create[status], { target });
    case "delete":
    case "remove":
      return format(todo.remove[status], { target });
    case "update":
    case "toggle": {
      const next = todoStatus(input);
      return format(todo.update[status], { target, status: next && ` → ${next}` });
    }
    default:
      return format(todo.progress[status], { target });
  }
}

function todoTarget(input: ToolInput): string {
  const text = pickFirstText(input, ["subject", "title", "content", "activeForm"]);
  const id = input?.id;
  return text || (typeof id === "number" || typeof id === "string" ? `#${id}` : "");
}

function todoStatus(input: ToolInput): string {
  const { pending, inProgress, completed } = texts().todo.status;
  const status = lowerCaseText(input?.status);
  const names = new Map([
    ["pending", pending],
    ["in_progress", inProgress],
    ["completed", completed],
  ]);
  return names.get(status) ?? status;
}

type ScheduledTaskAction = keyof ReturnType<typeof texts>["scheduled"]["actions"];

function scheduledTaskLabel(input: ToolInput, status: ToolStatus): string {
  const { scheduled } = texts();
  const action = actionOf(input);
  const key = Object.hasOwn(scheduled.actions, action) ? (action as ScheduledTaskAction) : "generic";
  const name = pickFirstText(input, ["name", "task_name", "taskName", "task_id", "taskId"]);
  const suffix = action === "list" ? "" : nameSuffix(name);
  return status === "done"
    ? format(scheduled.done[key], { suffix })
    : format(scheduled[status], { action: scheduled.actions[key], suffix });
}
