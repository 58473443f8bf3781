import { flag, makeSchema, text } from "../../loop/inputSchema.ts";
import { reachesNothing } from "../../loop/Reach.ts";
import { defineTool } from "../../loop/Tool.ts";
import type { ExtensionFactory } from "../ExtensionApi.ts";
import type { SubagentDefinition } from "./definitions.ts";
import { MOST_CHILDREN, type SubagentOptions, SubagentTools } from "./SubagentTools.ts";

export const SUBAGENT_TOOL = "subagent";
export const SUBAGENT_WAIT_TOOL = "subagent_wait";

const LONGEST_DESCRIPTION = 120;

const taskMembers = {
  agent: text("Name or alias of the agent"),
  task: text("All that it must know: it sees nothing of this conversation"),
};

const launchParameters = makeSchema({
  ...taskMembers,
  tasks: {
    type: "array",
    description: `In place of agent and task: up to ${MOST_CHILDREN} subagents that work side by side`,
    items: makeSchema(taskMembers, ["agent", "task"]),
  },
  async: flag("True: work in the background. False when absent."),
  action: {
    type: "string",
    enum: ["stop"],
    description: "Only to stop a background run; leave out to launch",
  },
  id: text("The run to stop"),
});

/**
 * Lets a session hand tasks to subagents. Their sessions don't get this extension, so a subagent cannot launch others.
 */
export function createSubagentExtension(options: SubagentOptions): ExtensionFactory {
  return {
    name: "subagents",
    factory({ session: { cwd, file }, registerTool }) {
      // The files of subagents lie beside the session's file. A session in memory has none, and so no subagents.
      if (!file) return;
      const tools = new SubagentTools(options, cwd, file);
      registerTool(
        defineTool({
          name: SUBAGENT_TOOL,
          description: launchDescription(options.definitions),
          parameters: launchParameters,
          reach: reachesNothing,
          execute: (_callId, input, signal, progress) =>
            input.action === "stop" ? tools.stop(input.id ?? "") : tools.launch(input, signal, progress),
        }),
      );
      registerTool(
        defineTool({
          name: SUBAGENT_WAIT_TOOL,
          description:
            "Wait for a background run of subagents, also one of an earlier turn, and get their answers.",
          parameters: makeSchema({ id: text("The id that the launch has answered") }, ["id"]),
          reach: reachesNothing,
          execute: (_callId, { id }, signal, progress) => tools.wait(id, signal, progress),
        }),
      );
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
