/*
 * Draws the progress of a task as a percentage, a bar and a list of steps in two columns. It only
 * displays what it is given: the steps come from the caller, and percentDone turns them into the
 * number that drives all three parts.
 */
import { Check, Circle, LoaderCircle } from "lucide-react";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import { type BoardStep, percentDone } from "./boardSteps.ts";

/**
 * The keys must cover each status that a BoardStep can have. The elements are created once and
 * shared by all rows, which is fine because React elements are immutable.
 */
const marks = {
  done: <Check size={28} className="text-success" />,
  doing: <LoaderCircle size={28} className="animate-spin text-warning" />,
  pending: <Circle size={28} className="text-muted" />,
};

/** Shows the steps and how much is done. When all are done the list is hidden, because the result needs the room. */
export function StepBoard({ steps }: { steps: readonly BoardStep[] }) {
  const { dashboard: texts } = useTexts(warroomTexts);
  // At 50 the bar is scaled to 0.5 from its left end. Only exactly 100 hides the list. The list's
  // grid class would override the browser's own style for the hidden attribute, so it also needs
  // the [&[hidden]]:hidden class.
  const percent = percentDone(steps);
  return (
    <section
      aria-label={texts.progress}
      className="shrink-0 rounded-[28px] border border-border bg-card px-8 py-6"
    >
      <div className="flex items-baseline justify-between">
        <h2 className="font-semibold text-[28px]">{texts.progress}</h2>
        <p className="font-semibold text-[36px] text-accent tabular-nums">{percent}%</p>
      </div>
      <div className="mt-3 h-3 overflow-hidden rounded-full bg-sunken">
        <div
          className="h-full origin-left rounded-full bg-accent transition-transform duration-220"
          style={{ transform: `scaleX(${percent / 100})` }}
        />
      </div>
      <ol hidden={percent === 100} className="mt-5 grid grid-cols-2 gap-x-8 gap-y-3 [&[hidden]]:hidden">
        {steps.map(({ label, status }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: steps have no other name, and two may say the same.
          <li key={index} className="flex min-w-0 items-center gap-3 text-[26px]">
            <span className="shrink-0">{marks[status]}</span>
            <span className={`truncate ${status === "pending" ? "text-muted" : ""}`}>{label}</span>
          </li>
        ))}
      </ol>
    </section>
  );
}
