/*
 * Lists the proposed next steps as numbered buttons. It keeps no state: a choice and the wish to
 * close both go to the parent, which removes the list by no longer rendering it.
 */
import { classNames } from "../../../shell/classNames.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import type { NextStepOption } from "../../broadcast/summaries/nextSteps.ts";

interface NextStepsProps {
  /**
   * `index` is both the number on the button and the React key, so it must be unique within the
   * list.
   */
  options: readonly NextStepOption[];
  /**
   * Gets the whole option, not just its number. The click itself doesn't close the list.
   */
  onChoose: (option: NextStepOption) => void;
  onClose: () => void;
  /** Classes for the list's border and padding. */
  className: string;
}

/** If there are more options, each one gets only a single line. The answer contains them in full. */
const MOST_IN_FULL = 3;

/**
 * The number of options sets the height of each: with three, a label may take two lines, with
 * four, each is cut after one. The list scrolls beyond 420 pixels, while the heading and the close
 * button stay in view.
 */
export function NextSteps({ options, onChoose, onClose, className }: NextStepsProps) {
  const { dashboard: texts } = useTexts(warroomTexts);
  return (
    <section
      aria-label={texts.nextSteps}
      className={classNames("pointer-events-auto flex min-h-0 flex-col gap-3 border-border", className)}
    >
      <div className="flex shrink-0 items-center justify-between gap-6 text-[24px]">
        <h2 className="font-semibold text-accent">{texts.nextSteps}</h2>
        <button type="button" onClick={onClose} className="shrink-0 text-muted hover:text-primary">
          {texts.closeChoice}
        </button>
      </div>
      <ol className="overlay-scroll max-h-[420px] min-h-0 space-y-2">
        {options.map((option) => (
          <li key={option.index}>
            <button
              type="button"
              onClick={() => onChoose(option)}
              className="flex w-full items-center gap-4 rounded-[16px] border border-border bg-sunken px-5 py-2 text-left text-[26px] hover:bg-hover"
            >
              <span className="grid size-11 shrink-0 place-items-center rounded-full bg-accent font-semibold text-on-accent">
                {option.index}
              </span>
              <span
                className={`wrap-anywhere ${options.length > MOST_IN_FULL ? "line-clamp-1" : "line-clamp-2"}`}
              >
                {option.label}
              </span>
            </button>
          </li>
        ))}
      </ol>
    </section>
  );
}
