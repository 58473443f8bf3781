import type { FastifyInstance } from "fastify";
import { readTodos, removeTodos, replaceTodos } from "../../../shared/api/todos.ts";
import { failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { ConversationTodoService } from "./ConversationTodoService.ts";

export function todoRoutes(todos: ConversationTodoService) {
  return (api: FastifyInstance): void => {
    handle(api, readTodos, ({ conversationId }) => {
      return failingAs("TODO_READ_FAILED", () => todos.get(String(conversationId)));
    });
    // No rules are passed, so the strict checks apply: equal items are refused.
    handle(api, replaceTodos, (input) => {
      return failingAs("TODO_UPDATE_REJECTED", () => todos.replace(input), 400);
    });
    handle(api, removeTodos, ({ conversationId }) => {
      return failingAs("TODO_DELETE_FAILED", async () => {
        await todos.remove(String(conversationId));
        return { ok: true as const };
      });
    });
  };
}
