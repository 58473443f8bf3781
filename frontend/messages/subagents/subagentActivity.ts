/*
 * Decides which tool calls belong to subagents and turns them into the state, name and label of a
 * card. A timeline part and its call first become an item. Questions about an item go through its
 * lower-cased leaf name and the agent in its input. Rows reported by the runs themselves outweigh
 * what can be read from a call's flags or the wording of its result.
 */
import type { ChatToolCall, TimelineToolPart } from "../../../shared/conversation.ts";
import type { SubagentRun } from "../../../shared/run.ts";
import { format } from "../../shell/i18n/language.ts";
import type { TextTable } from "../../shell/i18n/tables.ts";
import { toolDoing, toolLeafName } from "../tools/toolNames.ts";

/** A call that launches, waits for or supervises subagents. */
export interface SubagentActivityItem
  extends Pick<ChatToolCall, "id" | "input" | "result" | "isExecuting" | "isError"> {
  toolName: string;
  runs?: SubagentRun[];
}

export type SubagentActivityState = "running" | "delegated" | "blocked" | "failed" | "stopped" | "completed";

type SubagentTexts = TextTable["chatExtras"]["subagent"];

/**
 * The order is the precedence: the first field with a text that is not blank names the agent.
 */
const AGENT_FIELDS = ["agent", "agent_name", "agentName"];
/**
 * Matches "need_decision", "need decision" and "needdecision" alike. The dot does not cross a line
 * break, so both Chinese words must stand on one line.
 */
const ASKS_FOR_DECISION = /need[_\s-]?decision|need attention|(需要|等待).*(确认|处理)/i;
const LACKS_CAPABILITY =
  /(没有|未获得|缺少).*(工具|接口|权限|能力)|\b(no|missing|without)\b.*\b(tools?|access|permissions?|capabilit(y|ies))\b/i;

const TOOL_LABELS: [keyof SubagentTexts["tool"], ...tools: string[]][] = [
  ["command", "bash", "run_command"],
  ["readFile", "read", "read_file"],
  ["writeFile", "write", "write_file"],
  ["editFile", "edit", "edit_file"],
  ["listDir", "ls", "list_files"],
  ["searchCode", "grep", "grep_search"],
  ["findFiles", "find", "glob"],
  ["webSearch", "web_search"],
  ["webFetch", "web_fetch"],
  ["delegate", "subagent"],
  ["updateTodo", "todo"],
  ["saveMemory", "memory_add"],
];

export function activityItemOf(part: TimelineToolPart, call: ChatToolCall | undefined): SubagentActivityItem {
  // Without a call only the step's name is known. The empty input names no agent, so such an item
  // by itself counts as "completed".
  if (!call) return { id: part.id, toolName: part.stepId, input: {}, isExecuting: false };
  const { id, name, input, result, isExecuting, isError, subagentRuns } = call;
  return { id, toolName: name, input, result, isExecuting, isError, runs: subagentRuns };
}

export function isSubagentActivity(item: Pick<SubagentActivityItem, "toolName" | "input">): boolean {
  const name = leafNameOf(item);
  // A tool with an unfamiliar name still counts if it was given both an agent and a task. An agent
  // alone is not enough, or a call that merely saves an agent would land in the card.
  return isLaunchName(name) || name.startsWith("subagent_") || Boolean(agentOf(item) && item.input.task);
}

export function getSubagentActivityState(items: readonly SubagentActivityItem[]): SubagentActivityState {
  const statuses = items.flatMap(({ runs = [] }) => runs.map(({ status }) => status));
  // The list is a ranking, not the order of the rows: completed and error give "failed", while
  // error and stopped give "stopped". One running row keeps the whole card running.
  const gravest = (["running", "delegated", "stopped", "error", "completed"] as const).find((status) =>
    statuses.includes(status),
  );
  if (gravest) return gravest === "error" ? "failed" : gravest;
  if (items.some(({ isExecuting }) => isExecuting)) return "running";
  // Stands before the test for failure, so a call that failed because it needs the user's decision
  // shows as "blocked".
  if (items.some(({ result = "" }) => ASKS_FOR_DECISION.test(result))) return "blocked";
  // The wording of a result counts only if the call itself does not say whether it failed.
  if (items.some(({ isError, result = "" }) => isError ?? LACKS_CAPABILITY.test(result))) return "failed";
  // Reached only when nothing runs, waits for the user or has failed. A launch in the background
  // has then returned, but its subagent may still be working, hence "delegated".
  return items.some(isBackgroundDelegation) ? "delegated" : "completed";
}

export function getSubagentName(items: readonly SubagentActivityItem[]): string | undefined {
  // Within an item the first run's agent goes before the one in the input, and the first item that
  // yields a name wins.
  return items.map((item) => item.runs?.[0]?.agent || agentOf(item)).find(Boolean);
}

export function getSubagentActivityLabel(item: SubagentActivityItem, { activity }: SubagentTexts): string {
  const name = leafNameOf(item);
  if (name === "subagent_wait") return item.isExecuting ? activity.waiting : activity.waited;
  if (name === "subagent_supervisor") return activity.checkedStatus;
  return isLaunchName(name) ? activity.delegated : activity.queued;
}

/** What a subagent is doing now, and how many model turns and tool calls it has behind it. */
export function activityLine(run: SubagentRun, texts: SubagentTexts): string {
  const { currentTool, currentPath, turnCount, toolCount } = run;
  // An unlisted or missing tool yields the empty array, so label is undefined and the tool's own
  // wording is used below.
  const [label] = TOOL_LABELS.find(([, ...tools]) => tools.includes(currentTool ?? "")) ?? [];
  const doing = currentTool
    ? format(texts.activityTool, {
        tool: label ? texts.tool[label] : toolDoing(currentTool),
        path: currentPath ? ` @ ${currentPath}` : "",
      })
    : currentPath && format(texts.activityPath, { path: currentPath });
  // Comparing with undefined lets a count of 0 through. Parts that are not known become false or
  // undefined and are dropped before the join, so no stray separator appears.
  return [
    doing,
    turnCount !== undefined && format(texts.turn, { count: turnCount }),
    toolCount !== undefined && format(texts.toolCalls, { count: toolCount }),
  ]
    .filter(Boolean)
    .join(" · ");
}

/**
 * Also tells useRunEnds which rows may still receive an end.
 */
export function isAtWork({ status }: SubagentRun): boolean {
  return status === "running" || status === "delegated";
}

function isBackgroundDelegation(item: SubagentActivityItem): boolean {
  // Only an explicit false makes a launch wait for its subagent. An input with an agent and no
  // async field counts as background work.
  return isLaunchName(leafNameOf(item)) && agentOf(item) !== undefined && item.input.async !== false;
}

/**
 * Lower case lets the name tests match "Delegate_task" as well as "delegate_task".
 */
function leafNameOf({ toolName }: Pick<SubagentActivityItem, "toolName">): string {
  return toolLeafName(toolName, "").toLowerCase();
}

function isLaunchName(leafName: string): boolean {
  return leafName === "subagent" || leafName.includes("delegate");
}

function agentOf({ input }: Pick<SubagentActivityItem, "input">): string | undefined {
  return stringInput(input, AGENT_FIELDS);
}

/**
 * Values that are blank or not strings are skipped, so { agent: " ", agentName: " Ann " } gives
 * "Ann".
 */
function stringInput(input: Record<string, unknown>, keys: readonly string[]): string | undefined {
  return (
    keys
      .map((key) => input[key])
      .map((value) => typeof value === "string" && value.trim())
      .find(Boolean) || undefined
  );
}
