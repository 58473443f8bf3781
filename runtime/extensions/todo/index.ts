import { makeSchema, text, type ValueOf } from "../../loop/inputSchema.ts";
import { reachesNothing } from "../../loop/Reach.ts";
import { defineTool, textResult } from "../../loop/Tool.ts";
import type { Message } from "../../models/types.ts";
import type { ExtensionApi, SessionView } from "../ExtensionApi.ts";
import { TASK_STATUSES, type Task, TodoList } from "./TodoList.ts";

const TOOL_NAME = "todo";

const taskMembers = {
  subject: text("What is to be done"),
  status: { type: "string", enum: TASK_STATUSES },
  activeForm: text("The same in words for while it is being done"),
} as const;

const parameters = makeSchema({
  action: { type: "string", enum: ["create", "update", "delete", "list", "clear"] },
  id: text("The task to update or delete"),
  ...taskMembers,
  todos: {
    type: "array",
    description: "Without an action: the whole new list, in place of the old one",
    items: makeSchema(taskMembers, ["subject"]),
  },
});

/** A to-do list for the task at hand. The results of the tool's calls hold it, so it lives as long as the session. */
export default function todoExtension(api: ExtensionApi): void {
  api.registerTool(
    defineTool({
      name: TOOL_NAME,
      label: TOOL_NAME,
      description:
        "Keep a to-do list of the task at hand, for the user to follow. Tasks have ids. Every call answers the whole list.",
      parameters,
      reach: reachesNothing,
      async execute(_callId, input) {
        // Read the list anew for every call: the user may have removed turns since the session began.
        const list = new TodoList(latestTasks(api.session));
        apply(list, input);
        return textResult(String(list), { tasks: list.tasks });
      },
    }),
  );
}

function apply(list: TodoList, { action, id = "", todos, ...task }: ValueOf<typeof parameters>): void {
  if (todos) list.replace(todos);
  else if (!action) throw new Error("Give an action, or todos");
  else if (action === "create") list.add(task);
  else if (action === "update") list.change(id, task);
  else if (action === "delete") list.change(id, { status: "deleted" });
  else if (action === "clear") list.replace([]);
}

/** The list as the latest call has left it. In an imported history, calls may lack `details`: those are skipped. */
function latestTasks({ messages }: SessionView): Task[] {
  const tasksIn = (message: Message | undefined) =>
    message?.role === "toolResult" && message.toolName === TOOL_NAME
      ? (message.details as { tasks?: Task[] } | undefined)?.tasks
      : undefined;
  return tasksIn(messages.findLast(tasksIn)) ?? [];
}
