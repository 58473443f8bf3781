import type { Tool } from "../../../runtime/loop/Tool.ts";
import type { BackendToolContext } from "./BackendToolSpec.ts";

/**
 * Tools that need something running in the background as long as the run lasts, such as a browser. They report their
 * calls to the client themselves.
 */
export interface ToolBundle {
  tools: Tool[];
  /**
   * Resolves to whether the tools can be used. The run prepares everything else meanwhile, and only waits for this
   * before its first request to the model.
   */
  connected: Promise<boolean>;
  cleanup(): Promise<void>;
}

/** Never fails, because a run can continue without these tools. */
export type ToolBundleProvider = (context: BackendToolContext) => Promise<ToolBundle>;
