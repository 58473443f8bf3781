/*
 * Wraps tool specs as tools of the agent runtime. A call goes from the runtime through `execute`
 * into the lifecycle of its spec, and the output comes back through `normalizeRuntimeToolOutput`,
 * so a spec may return any value.
 */
import type { Tool } from "../../../runtime/loop/Tool.ts";
import {
  BackendToolExecutionLifecycle,
  type BackendToolServices,
  type ToolCall,
} from "./BackendToolExecutionLifecycle.ts";
import type { BackendToolContext, BackendToolSpec } from "./BackendToolSpec.ts";
import { normalizeRuntimeToolOutput } from "./normalizeRuntimeToolOutput.ts";

interface RuntimeAgentToolDefinition
  extends Pick<Tool, "name" | "description" | "parameters" | "isForParentOnly"> {
  reach: BackendToolSpec["reach"];
  check?: BackendToolSpec["check"];
  execute(input: Record<string, unknown>, call: ToolCall): Promise<unknown>;
}

/** Converts the application's tools into the agent runtime's. They report their calls to the client themselves. */
export function createBackendTools(
  context: BackendToolContext,
  specs: readonly BackendToolSpec[],
  services: BackendToolServices,
): Tool[] {
  return specs.map((spec) => {
    // One lifecycle serves all calls of its tool, so what belongs to a single call is passed in
    // with `call`.
    const lifecycle = new BackendToolExecutionLifecycle(context, spec, services);
    return createRuntimeAgentTool({
      name: spec.name,
      description: spec.description,
      parameters: spec.parameters,
      reach: (input) => spec.reach(input),
      check: spec.check,
      isForParentOnly: spec.isForParentOnly,
      execute: (input, call) => lifecycle.execute(input, call),
    });
  });
}

/** Makes a tool for the agent runtime from one that may return any value. */
export function createRuntimeAgentTool(definition: RuntimeAgentToolDefinition): Tool {
  const { name, description, parameters, isForParentOnly, reach, check, execute } = definition;
  return {
    name,
    label: name,
    description,
    parameters,
    executionMode: "sequential",
    ...(isForParentOnly && { isForParentOnly }),
    reach,
    ...(check && { check }),
    async execute(toolCallId, input, signal) {
      // `keep` can add to this object several times during a call, and a later value replaces an
      // earlier one under the same key. It reaches the runtime only if `execute` succeeds, because
      // an error passes through and nothing is returned.
      const details = {};
      const keep = (more: object) => void Object.assign(details, more);
      const output = await execute(input, { toolCallId, signal, keep });
      return { content: normalizeRuntimeToolOutput(output), details };
    },
  };
}
