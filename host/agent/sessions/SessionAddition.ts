import type { ExtensionFactory } from "../../../runtime/extensions/ExtensionApi.ts";
import type { BackendToolContext } from "../tools/BackendToolSpec.ts";

/** What a feature adds to the agent session of one run. */
export interface SessionAddition {
  extensions: ExtensionFactory[];
  /** Sections for the system prompt, which follow the run's instructions. */
  prompt: string[];
  /**
   * What each subagent of the run gets from this feature. `child` is the context of its tools. Without this function,
   * subagents get nothing.
   */
  forChild?(child: BackendToolContext): SessionAddition;
}

/** Returns undefined if the feature adds nothing to this run. */
export type SessionAdditionProvider = (
  context: BackendToolContext,
) => SessionAddition | undefined | Promise<SessionAddition | undefined>;
