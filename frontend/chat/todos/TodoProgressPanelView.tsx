import { ChevronDown, ListTodo } from "lucide-react";
import { useState } from "react";
import type { TodoItem, TodoSnapshot } from "../../../shared/todos.ts";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { TodoStatusIcon } from "./TodoStatusIcon.tsx";

const statusOrder = ["in_progress", "pending", "completed"];

export function TodoProgressPanelView({ snapshot }: { snapshot: TodoSnapshot }) {
  const { t, format } = useI18n();
  const texts = t.chatExtras.todo;
  const { items, explanation, createdAt, completedAt } = snapshot;
  const [collapsed, setCollapsed] = useState(completedAt !== undefined);
  // The panel folds when its list is finished, and unfolds for a new list. In between the user decides.
  const phase = `${createdAt} ${completedAt}`;
  const [shownPhase, setShownPhase] = useState(phase);
  if (phase !== shownPhase) {
    setShownPhase(phase);
    setCollapsed(completedAt !== undefined);
  }
  const completed = items.filter(({ status }) => status === "completed").length;
  const isRunning = items.some(({ status }) => status === "in_progress");
  const ordered = items.toSorted((a, b) => statusOrder.indexOf(a.status) - statusOrder.indexOf(b.status));
  return (
    <section className="mx-auto w-[calc(100%-30px)] overflow-hidden rounded-card border border-border bg-card">
      <button
        type="button"
        aria-expanded={!collapsed}
        onClick={() => setCollapsed(!collapsed)}
        className="flex h-8 w-full items-center gap-2 px-3 text-list text-secondary transition-colors duration-120 hover:text-primary focus-visible:outline-offset-[-2px]"
      >
        <ListTodo size={14} className="text-muted" />
        <span className="tabular-nums">{format(texts.progress, { completed, total: items.length })}</span>
        {isRunning && (
          <span title={texts.runningTitle} className="size-1.5 animate-pulse rounded-full bg-accent" />
        )}
        <ChevronDown
          size={14}
          className={classNames(
            "ml-auto text-muted transition-transform duration-200",
            collapsed && "-rotate-90",
          )}
        />
      </button>
      <div
        aria-hidden={collapsed}
        inert={collapsed}
        className={classNames(
          "grid transition-[grid-template-rows,opacity] duration-200 ease-out",
          collapsed ? "grid-rows-[0fr] opacity-0" : "grid-rows-[1fr]",
        )}
      >
        <div className="min-h-0 overflow-hidden">
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
          <ul tabIndex={0} className="overlay-scroll -outline-offset-2 max-h-48 px-3 pb-2">
            {ordered.map((item) => (
              <TodoLine key={item.id} item={item} />
            ))}
          </ul>
          {explanation && (
            <p className="border-border border-t px-3 py-2 text-muted text-note">{explanation}</p>
          )}
        </div>
      </div>
    </section>
  );
}

function TodoLine({ item }: { item: TodoItem }) {
  const { t, format } = useI18n();
  return (
    <li className="flex items-start gap-2 py-1 text-list">
      <TodoStatusIcon item={item} />
      <span className={classNames("min-w-0 break-words", item.status === "completed" && "text-muted")}>
        {item.content}
        {/* If the model gave no `activeForm`, the host has made one from the content, which is shown already. */}
        {item.status === "in_progress" &&
          item.activeForm &&
          !item.activeForm.endsWith(`：${item.content}`) && (
            <span className="ml-2 text-muted text-note">
              {format(t.chatExtras.todo.activeForm, { form: item.activeForm })}
            </span>
          )}
      </span>
    </li>
  );
}
