/*
 * Draws the row of large buttons under a conversation. Clicks go to the presenter or, for the
 * details, to the caller, so no state is kept here. `Control` is the button they share, and the
 * retry button of `Trouble` uses it too.
 */
import { CircleStop, ListTree, Sparkles } from "lucide-react";
import type { ComponentProps } from "react";
import { useStore } from "zustand";
import { classNames } from "../../../shell/classNames.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";

/** The buttons for people who stand at the screen. */
export function Controls({ presenter, onDetails }: { presenter: TaskPresenter; onDetails: () => void }) {
  const { chat: texts } = useTexts(marlunTexts);
  // The pressed look follows the presenter's store and not the click, so it also changes when the
  // presenter itself changes the flag.
  const skipsSmallTalk = useStore(presenter.store, (state) => state.skipsSmallTalk);
  return (
    <div className="grid auto-cols-fr grid-flow-col gap-4">
      {presenter.heedsSmallTalk && (
        <Control
          aria-pressed={skipsSmallTalk}
          title={texts.newTaskHint}
          className={skipsSmallTalk ? "border-accent bg-accent-soft text-accent" : ""}
          onClick={() => presenter.skipSmallTalkOnce()}
        >
          <Sparkles size={26} />
          {texts.newTask}
        </Control>
      )}
      <Control title={texts.interruptTitle} onClick={() => presenter.interrupt()}>
        <CircleStop size={26} />
        {texts.interrupt}
      </Control>
      <Control onClick={onDetails}>
        <ListTree size={26} />
        {texts.details}
      </Control>
    </div>
  );
}

/**
 * `className` is taken out of the props so that it adds to the base classes and doesn't replace
 * them. `type` stands before the spread, so a button in a form doesn't submit it unless the caller
 * passes another type.
 */
export function Control({ className, ...props }: ComponentProps<"button">) {
  return (
    <button
      type="button"
      className={classNames(
        "flex h-16 items-center justify-center gap-3 whitespace-nowrap rounded-[16px] border border-border bg-sunken text-[24px] hover:bg-hover",
        className,
      )}
      {...props}
    />
  );
}
