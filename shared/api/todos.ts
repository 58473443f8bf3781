import type { TodoInput, TodoSnapshot } from "../todos.ts";
import { type Done, route } from "./route.ts";

interface ConversationInput {
  conversationId: string;
}

export const readTodos = route<ConversationInput, TodoSnapshot | null>("GET", "/todos/:conversationId");
export const replaceTodos = route<
  ConversationInput & { todos: TodoInput[]; explanation?: string },
  TodoSnapshot
>("PUT", "/todos/:conversationId");
export const removeTodos = route<ConversationInput, Done>("DELETE", "/todos/:conversationId");
