import { Check, LoaderCircle } from "lucide-react";
import type { TodoItem } from "../../../shared/todos.ts";

export function TodoStatusIcon({ item }: { item: Pick<TodoItem, "status"> }) {
  if (item.status === "in_progress") {
    return <LoaderCircle size={14} className="mt-0.75 shrink-0 animate-spin text-accent" />;
  }
  return (
    <span className="mt-0.75 grid size-3.5 shrink-0 place-items-center rounded-full border border-faint text-muted">
      {item.status === "completed" && <Check size={9} strokeWidth={3} />}
    </span>
  );
}
