import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { ScriptedModel } from "../../../e2e/support/ScriptedModel.ts";
import { textResult, toolResultMessage } from "../../loop/Tool.ts";
import { createSession } from "../../sessions/createSession.ts";
import { SessionStore } from "../../sessions/SessionStore.ts";

test("the to-do list outlives its session", async () => {
  const model = new ScriptedModel();
  const store = SessionStore.inMemory("/tmp");
  const foreign = toolResultMessage({ id: "old", name: "todo" }, textResult("1. [pending] Lost"));
  store.add({ type: "message", message: foreign });
  const prompt = async (...calls: Record<string, unknown>[]) => {
    const session = await createSession({
      store,
      model: model.model,
      stream: model.stream,
      shellPath: undefined,
      extensionFiles: [fileURLToPath(import.meta.resolve("./index.ts"))],
    });
    model.play(
      calls.map((input) => ({ toolCall: "todo", arguments: input })),
      ["OK"],
    );
    await session.prompt("Go");
    return session.messages.flatMap((message) => (message.role === "toolResult" ? [message] : []));
  };
  await prompt(
    { todos: [{ subject: "Find suppliers" }, { subject: "Compare", status: "pending" }] },
    { action: "update", id: 1, status: "in_progress", activeForm: "Finding suppliers" },
  );
  const results = await prompt(
    { action: "create", subject: "Write the offer" },
    { action: "delete", id: "2" },
    { action: "update", id: "9", status: "completed" },
  );
  expect(results.at(-2)?.details).toEqual({
    tasks: [
      { id: "1", subject: "Find suppliers", status: "in_progress", activeForm: "Finding suppliers" },
      { id: "2", subject: "Compare", status: "deleted" },
      { id: "3", subject: "Write the offer", status: "pending" },
    ],
  });
  expect(results.at(-1)).toMatchObject({ isError: true, content: [{ text: "There is no task 9" }] });
});
