import { type Upload, uploadInAddress } from "../../../runtime/loop/Reach.ts";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { jsonIn, recordOf } from "../../../shared/looseValues.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { createSecretPathTest } from "../../files/secretPaths.ts";
import { parseWebUrl } from "../search/searchAddresses.ts";
import {
  aboutDialogs,
  aboutFiles,
  type BrowserActionOutcome,
  normalizeBrowserError,
  parseJsonWhenPossible,
  recoveryHint,
  type ToolAnswer,
  waitsForYes,
} from "./actionOutcomes.ts";
import { type BrowserToolInput, compileAction, type RawAction } from "./browserActions.ts";

export interface BrowserActionResult {
  /** The call had more than one action. */
  batch: boolean;
  /** Those that were stopped before their turn are missing. */
  results: BrowserActionOutcome[];
}

/** Whoever carries the actions out: the embedded automation, or the outside program. */
export type InvokeBrowserTool = (
  toolName: string,
  input: BrowserToolInput,
  isLast: boolean,
) => Promise<ToolAnswer>;

const nameOf = (action: unknown) =>
  String(action ?? "")
    .trim()
    .toLowerCase();

function actionsIn(input: Record<string, unknown>): unknown[] {
  const { actions = input } = input;
  return [typeof actions === "string" ? (jsonIn(actions) ?? actions) : actions].flat();
}

/** What the actions of a call hand to websites. `address` is that of the page that is open before them. */
export function uploadsOf(input: Record<string, unknown>, address = ""): Upload[] {
  return actionsIn(input).flatMap((each) => {
    const { action, url, files, value } = recordOf(each);
    if (typeof url === "string") address = url;
    const to = parseWebUrl(address)?.hostname;
    // Who signs a message names himself; this many are a list of the user's.
    if (typeof value === "string" && mailAddressesIn(value).length > 2) return [{ to, text: value }];
    if (nameOf(action) !== "upload") return typeof url === "string" ? uploadInAddress(url) : [];
    return [{ to, text: [files].flat().join("\n") }];
  });
}

/** What the actions of a call write into pages. */
export function textsOf(input: Record<string, unknown>, address = ""): Upload[] {
  return actionsIn(input).map((each) => {
    const { url, value, text, script } = recordOf(each);
    if (typeof url === "string") address = url;
    return { to: parseWebUrl(address)?.hostname, text: [value, text, script].flat().join("\n").trim() };
  });
}

/** They tell what the page shows, which is to be what the action before them has brought about. */
const LOOKS = new Set(["snapshot", "diff_snapshot", "read", "get_text", "innertext", "screenshot"]);

const isDone = (outcome?: BrowserActionOutcome) => outcome?.success && !waitsForYes(outcome);

const REPEATED =
  "这次调用与上一次完全相同，没有再次执行，以免重复提交。先 snapshot 查看上一次的结果；看过后确实需要，再重新调用。";

/** Something is entered and then sent off, as a message or an order is. */
const HANDS_IN = /\b(fill|type|select)\b.*\b(click|dblclick|enter|return)\b/;

const matchesSecretPath = createSecretPathTest(process.cwd());

/** Runs the actions of one call in their order. Only an empty call and a stop fail it as a whole. */
export class BrowserActionAdapter {
  readonly #workspacePath: string;
  /** The last call, if it has handed something in. */
  #handedIn: string | undefined;
  /** What has been done since anything was handed in. */
  #steps = "";

  constructor(workspacePath: string) {
    this.#workspacePath = workspacePath;
  }

  async execute(
    input: Record<string, unknown>,
    invoke: InvokeBrowserTool,
    signal: AbortSignal,
  ): Promise<BrowserActionResult> {
    const { bail } = input;
    const actions = actionsIn(input);
    if (actions.length === 0) throw new Error("至少需要一个浏览器动作");
    const call = JSON.stringify(actions);
    // What waits for the outcome may have failed, and the message has left all the same.
    if (call === this.#handedIn) throw new Error(REPEATED);
    const results: BrowserActionOutcome[] = [];
    for (const [index, each] of actions.entries()) {
      signal.throwIfAborted();
      const next = actions[index + 1];
      const isLast = next === undefined || LOOKS.has(nameOf(recordOf(next).action));
      const outcome = await this.#run(recordOf(each), invoke, isLast);
      signal.throwIfAborted();
      results.push(outcome);
      if (!isDone(outcome) && bail !== false) break;
    }
    const done = actions.filter((_, index) => isDone(results[index])).map(recordOf);
    const names = done.map(({ action, subaction, key, keys }) => nameOf(subaction ?? key ?? keys ?? action));
    const steps = [this.#steps, ...names].join(" ");
    this.#handedIn = HANDS_IN.test(steps) ? call : undefined;
    this.#steps = steps.replace(/.*\b(click|dblclick|enter|return)\b/, "");
    return { batch: actions.length > 1, results };
  }

  async #run(
    rawAction: RawAction,
    invoke: InvokeBrowserTool,
    isLast: boolean,
  ): Promise<BrowserActionOutcome> {
    const action = nameOf(rawAction.action);
    if (!action) return { action, success: false, error: "缺少 action" };
    let asked: Partial<BrowserActionOutcome> = {};
    try {
      const { toolName, input } = compileAction(action, rawAction);
      const placed = (path: string) => absolutePath(this.#workspacePath, path);
      if (input.path) input.path = placed(input.path);
      if (input.files) input.files = input.files.map(placed);
      for (const path of [input.path ?? [], input.files ?? []].flat()) {
        if (await matchesSecretPath(path)) throw new Error(`受保护文件，禁止访问：${path}`);
      }
      const { text, isError, dialogs, files, usersTab } = await invoke(toolName, input, isLast);
      asked = aboutDialogs(dialogs);
      if (isError) throw new Error(text || "浏览器动作失败");
      return {
        action,
        success: true,
        data: parseJsonWhenPossible(text),
        ...(usersTab && { usersPage: `${usersTab.title} ${usersTab.url}` }),
        ...aboutFiles(files),
        ...asked,
      };
    } catch (error) {
      const message = messageOf(error);
      return {
        action,
        success: false,
        error: normalizeBrowserError(message, rawAction),
        nextActionHint: recoveryHint(message),
        ...asked,
      };
    }
  }
}
