import { reachesNothing } from "../../loop/Reach.ts";
import type { ExtensionFactory } from "../ExtensionApi.ts";
import type { SubagentDefinition } from "./definitions.ts";
import { type LaunchInput, MOST_CHILDREN, type SubagentOptions, SubagentTools } from "./SubagentTools.ts";

export const SUBAGENT_TOOL = "subagent";
export const SUBAGENT_WAIT_TOOL = "subagent_wait";

const LONGEST_DESCRIPTION = 120;

const taskMembers = {
  agent: { type: "string", description: "Name or alias of the agent" },
  task: { type: "string", description: "All that it must know: it sees nothing of this conversation" },
};

const launchParameters = {
  type: "object",
  properties: {
    ...taskMembers,
    tasks: {
      type: "array",
      description: `In place of agent and task: up to ${MOST_CHILDREN} subagents that work side by side`,
      items: { type: "object", properties: taskMembers, required: ["agent", "task"] },
    },
    async: { type: "boolean", description: "True: work in the background. False when absent." },
    action: {
      type: "string",
      enum: ["stop"],
      description: "Only to stop a background run; leave out to launch",
    },
    id: { type: "string", description: "The run to stop" },
  },
};

const waitParameters = {
  type: "object",
  properties: { id: { type: "string", description: "The id that the launch has answered" } },
  required: ["id"],
};

/** Lets a session hand tasks to child sessions. Children don't get it, so they cannot delegate. */
export function createSubagentExtension(options: SubagentOptions): ExtensionFactory {
  return {
    name: "subagents",
    factory({ session: { cwd, file }, registerTool }) {
      // The children's files lie beside their parent's.
      if (!file) return;
      const tools = new SubagentTools(options, cwd, file);
      registerTool({
        name: SUBAGENT_TOOL,
        description: launchDescription(options.definitions),
        parameters: launchParameters,
        prepareInput: withoutEmptyMembers,
        reach: reachesNothing,
        execute: (_callId, input: LaunchInput & { action?: "stop"; id?: string }, signal, progress) =>
          input.action === "stop" ? tools.stop(input.id ?? "") : tools.launch(input, signal, progress),
      });
      registerTool({
        name: SUBAGENT_WAIT_TOOL,
        description:
          "Wait for a background run of subagents, also one of an earlier turn, and get their answers.",
        parameters: waitParameters,
        reach: reachesNothing,
        execute: (_callId, { id }: { id: string }, signal, progress) => tools.wait(id, signal, progress),
      });
    },
  };
}

function launchDescription(definitions: readonly SubagentDefinition[]): string {
  return [
    "Hand tasks to subagents. Each works in a session of its own, in your working folder, and answers once.",
    `The call waits for all answers. With async true it answers a run id at once, for ${SUBAGENT_WAIT_TOOL}.`,
    "Agents:",
    ...definitions.map(({ name, description }) =>
      `- ${name}: ${description.slice(0, LONGEST_DESCRIPTION)}`.replaceAll(/\s+/g, " ").toWellFormed(),
    ),
  ].join("\n");
}

/** Some models fill in every member, and leave empty those that they don't mean. */
function withoutEmptyMembers(input: Record<string, unknown>): Record<string, unknown> {
  const isEmpty = (value: unknown) => value === "" || (Array.isArray(value) && !value.length);
  return Object.fromEntries(Object.entries(input).filter(([, value]) => !isEmpty(value)));
}
