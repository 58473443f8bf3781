import type { Tool } from "../../../runtime/loop/Tool.ts";
import type { BackendToolContext } from "./BackendToolSpec.ts";

/** Tools that need something which lives as long as their run. They announce their calls themselves. */
export interface ToolBundle {
  tools: Tool[];
  /** Whether they can be used. The run gets ready meanwhile, and asks before its first request. */
  connected: Promise<boolean>;
  cleanup(): Promise<void>;
}

/** Never fails: a run goes on without them. */
export type ToolBundleProvider = (context: BackendToolContext) => Promise<ToolBundle>;
