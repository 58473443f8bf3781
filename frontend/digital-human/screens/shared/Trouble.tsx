import { CircleAlert, RotateCw } from "lucide-react";
import { useStore } from "zustand";
import { useI18n, useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";
import { Control } from "./Controls.tsx";
import { Question } from "./Question.tsx";

interface TroubleProps {
  reason: string;
  onRetry?: () => void;
}

/** Why something can't be done is the owner's business: a visitor reads one polite sentence. */
export function Trouble({ reason, onRetry }: TroubleProps) {
  const { broadcast, chat } = useTexts(marlunTexts);
  const { t } = useI18n();
  return (
    <div role="alert" className="flex gap-4 rounded-[18px] bg-warning-soft p-6 text-[28px]">
      <CircleAlert size={36} className="mt-1 shrink-0 text-warning" />
      <div className="min-w-0 flex-1 space-y-3">
        <p>{broadcast.taskFailed}</p>
        <details className="text-[24px] text-secondary">
          <summary className="w-fit cursor-pointer hover:text-primary">{chat.details}</summary>
          <p className="wrap-anywhere pt-2">{reason}</p>
        </details>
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

/** A task that could not begin. Nobody has to say it once more. */
export function RefusedTask({ presenter }: { presenter: TaskPresenter }) {
  const { task, problem } = useStore(presenter.store);
  return (
    <div className="space-y-7">
      {task && <Question text={task.text} />}
      <Trouble reason={problem} onRetry={() => presenter.retry()} />
    </div>
  );
}
