import { recordOf } from "../../../shared/looseValues.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { createSecretPathTest } from "../../files/secretPaths.ts";
import {
  aboutDialogs,
  aboutFiles,
  type BrowserActionOutcome,
  nextActionHint,
  normalizeBrowserError,
  parseJsonWhenPossible,
  recoveryHint,
  type ToolAnswer,
} from "./actionOutcomes.ts";
import { type BrowserToolInput, compileAction, pathsOf, type RawAction } from "./browserActions.ts";

export interface BrowserActionResult {
  /** The call had more than one action. */
  batch: boolean;
  /** One for each action that was run. */
  results: BrowserActionOutcome[];
}

/** Carries an action out, by the embedded automation or the outside program. */
export type InvokeBrowserTool = (toolName: string, input: BrowserToolInput) => Promise<ToolAnswer>;

/** Runs the actions of one call in their order. Only an empty call and a stop fail it as a whole. */
export class BrowserActionAdapter {
  readonly #workspacePath: string;
  readonly #matchesSecretPath: (path: string) => Promise<boolean>;

  constructor(workspacePath: string) {
    this.#workspacePath = workspacePath;
    this.#matchesSecretPath = createSecretPathTest(workspacePath);
  }

  async execute(
    input: Record<string, unknown>,
    invoke: InvokeBrowserTool,
    signal: AbortSignal,
  ): Promise<BrowserActionResult> {
    const actions: unknown[] = Array.isArray(input.actions) ? input.actions : [withoutBatchFields(input)];
    if (actions.length === 0) throw new Error("至少需要一个浏览器动作");
    const results: BrowserActionOutcome[] = [];
    for (const each of actions) {
      signal.throwIfAborted();
      const outcome = await this.#run(recordOf(each), invoke);
      signal.throwIfAborted();
      results.push(outcome);
      if (!outcome.success && input.bail !== false) break;
    }
    return { batch: actions.length > 1, results };
  }

  async #run(rawAction: RawAction, invoke: InvokeBrowserTool): Promise<BrowserActionOutcome> {
    const action = String(rawAction.action ?? "")
      .trim()
      .toLowerCase();
    if (!action) return { action, success: false, error: "缺少 action" };
    let asked: Partial<BrowserActionOutcome> = {};
    try {
      for (const path of pathsOf(rawAction)) {
        if (await this.#matchesSecretPath(path)) throw new Error(`受保护文件，禁止访问：${path}`);
      }
      const { toolName, input } = compileAction(action, rawAction, this.#workspacePath);
      const { text, isError, dialogs, files } = await invoke(toolName, input);
      asked = aboutDialogs(dialogs);
      if (isError) throw new Error(text || "浏览器动作失败");
      const hint = nextActionHint(action);
      return {
        action,
        success: true,
        data: parseJsonWhenPossible(text),
        ...aboutFiles(files),
        ...(hint && { nextActionHint: hint }),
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

function withoutBatchFields({ actions, bail, ...action }: Record<string, unknown>): RawAction {
  return action;
}
