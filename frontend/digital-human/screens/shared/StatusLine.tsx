/*
 * Condenses the presenter's state, the number of lines being spoken, the microphone and the
 * running conversation into one line of text with a coloured dot. A hint from the presenter takes
 * the place of the advice on how to interrupt.
 */
import { useStore } from "zustand";
import { classNames } from "../../../shell/classNames.ts";
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { useMicrophone } from "../../avatar/microphone.ts";
import { useCanHear } from "../../avatar/useCanHear.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";
import { quoted } from "../../requests/utterances.ts";

interface StatusLineProps {
  presenter: TaskPresenter;
  isRunning: boolean;
  /** Shown while nothing is going on and the avatar cannot hear. */
  idleText?: string;
  /** Set if something else near this line shows whether the avatar listens. */
  hidesMicrophone?: boolean;
  className?: string;
}

/** Shows what the avatar is doing, and what the user can say to it. */
export function StatusLine({
  presenter,
  isRunning,
  idleText = "",
  hidesMicrophone = false,
  className,
}: StatusLineProps) {
  const { chat: texts } = useTexts(marlunTexts);
  const { phase, heard, task, hint } = useStore(presenter.store);
  const lines = useStore(presenter.broadcast.store, ({ count }) => count);
  const canHear = useCanHear();
  const microphone = useMicrophone((state) => state.phase);
  // Listening doesn't count as busy, so the dot keeps its idle colour and no advice on
  // interrupting appears.
  const isBusy = isRunning || phase === "processing" || lines > 0;
  const text = statusText();
  // Without text and hint there is no element at all, which lets a surrounding box with
  // `empty:hidden` disappear.
  if (!text && !hint) return null;
  return (
    <div role="status" className={classNames("space-y-2 text-[26px] leading-snug", className)}>
      {text && (
        <p className="flex items-center gap-4">
          <span className={classNames("size-4 shrink-0 rounded-full", isBusy ? "bg-accent" : "bg-success")} />
          <span className="min-w-0 text-balance">{text}</span>
        </p>
      )}
      {hint ? (
        <p className="text-warning">{hint}</p>
      ) : (
        isBusy && (
          <p className="text-muted">{format(texts.interruptHint, { word: texts.interruptHints[0] ?? "" })}</p>
        )
      )}
    </div>
  );

  // The first match wins, so the order is the priority: work, then listening, speech and the
  // microphone. With a running task and two lines to speak, the task is named and not the count.
  // `hidesMicrophone` comes after these, so it silences only the idle and microphone texts.
  function statusText(): string {
    if (isRunning && task) return format(texts.taskRunning, { index: task.index, text: quoted(task.text) });
    if (isRunning || phase === "processing") return texts.voiceProcessing;
    if (phase === "listening") return heard || texts.voiceListening;
    if (lines > 1) return format(texts.speakingWithCount, { count: lines });
    if (lines === 1) return texts.voiceSpeaking;
    if (hidesMicrophone) return "";
    if (microphone === "opening") return texts.voiceOpening;
    if (microphone === "open") return texts.voiceListening;
    return canHear ? texts.voiceIdle : idleText;
  }
}
