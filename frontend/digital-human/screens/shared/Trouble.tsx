/*
 * Shows failures in a warning box. `Trouble` serves both an answer that ended with an explanation
 * and, through `RefusedTask`, a request that never began; only the latter passes `onRetry` and so
 * gets a button.
 */
import { CircleAlert, RotateCw } from "lucide-react";
import { useContext } from "react";
import { useStore } from "zustand";
import { useI18n, useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { ForVisitors } from "../../answers/ForVisitors.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";
import { Control } from "./Controls.tsx";
import { Question } from "./Question.tsx";

export function Trouble({ reason, onRetry }: { reason: string; onRetry?: () => void }) {
  // The context decides the wording without a prop on every component between: visitors read a
  // general sentence, others the actual reason.
  const isForVisitors = useContext(ForVisitors);
  const { taskFailed } = useTexts(marlunTexts).broadcast;
  const { t } = useI18n();
  return (
    <div role="alert" className="flex gap-4 rounded-[18px] bg-warning-soft p-6 text-[28px]">
      <CircleAlert size={36} className="mt-1 shrink-0 text-warning" />
      <div className="min-w-0 flex-1 space-y-3">
        <p className="wrap-anywhere">{isForVisitors ? taskFailed : reason}</p>
        {onRetry && (
          <Control className="px-6" onClick={onRetry}>
            <RotateCw size={26} />
            {t.common.retry}
          </Control>
        )}
      </div>
    </div>
  );
}

/** Shows a task that could not begin, with a button to try again. So nobody has to say the request a second time. */
export function RefusedTask({ presenter }: { presenter: TaskPresenter }) {
  // The request comes from the presenter's store, because a refused one need not be among the
  // messages. `task` may be missing, and then the problem stands alone.
  const { task, problem } = useStore(presenter.store);
  return (
    <div className="space-y-7">
      {task && <Question text={task.text} />}
      <Trouble reason={problem} onRetry={() => presenter.retry()} />
    </div>
  );
}
