import type { ExtensionFactory } from "../../../runtime/extensions/ExtensionApi.ts";
import type { BackendToolContext } from "../tools/BackendToolSpec.ts";

/** What a feature adds to the agent session of one run. */
export interface SessionAddition {
  extensions: ExtensionFactory[];
  /** Sections of the system prompt; they follow the run's instructions. */
  prompt: string[];
  /** What each subagent of the run gets of it, by the context of its tools; without the function, nothing. */
  forChild?(child: BackendToolContext): SessionAddition;
}

/** Gives nothing for a run that it has nothing to add to. */
export type SessionAdditionProvider = (
  context: BackendToolContext,
) => SessionAddition | undefined | Promise<SessionAddition | undefined>;
