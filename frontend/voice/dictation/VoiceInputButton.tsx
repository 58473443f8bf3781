/*
 * Lets the user dictate: a microphone button at rest, and a bar with clock, cancel and finish
 * while a recording is under way. `VoiceRecorder` holds the state, and this component draws it and
 * passes clicks on. A recording ends by the finish button, by the time limit or by the loss of the
 * microphone; all three go through `finish`, then `write`, which gives the text to `onResult`. If
 * recognition fails, the bar stays and offers to retry or to discard.
 */
import { Check, CircleAlert, LoaderCircle, Mic, RotateCw, X } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useStore } from "zustand";
import type { ComposerToolProps } from "../../shell/features/Feature.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { dictationTexts } from "../../shell/i18n/texts/dictation.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { Tooltip } from "../../shell/ui/Tooltip.tsx";
import { VoiceRecorder } from "./VoiceRecorder.ts";

const MAX_RECORD_SECONDS = 59;
/**
 * Shorter than a second, so that the clock shows a new second at most about a quarter of a second
 * late.
 */
const CLOCK_MS = 250;
const TOAST_MS = 4000;

/** The composer's microphone button: turns what the user dictates into text. */
export default function VoiceInputButton({ onResult, onActiveChange }: ComposerToolProps) {
  const texts = useTexts(dictationTexts);
  const { t } = useI18n();
  // The initializer runs once per mounted button, so renders share one recorder and its recording.
  const [recorder] = useState(() => new VoiceRecorder());
  const { state, errorMsg } = useStore(recorder.status);
  // "starting" and "error" are left out: they show the plain button, disabled or in red.
  const isActive = state === "recording" || state === "uploading" || state === "unrecognized";
  // Cancels the recording when the button goes: the user could no longer end it, and its text would have nowhere to go.
  useEffect(() => () => recorder.cancelRecording(), [recorder]);
  // An effect event calls the latest `onActiveChange`, so a new callback from the parent does not
  // trigger another report; only a change of `isActive` does.
  const reportActive = useEffectEvent(onActiveChange);
  useEffect(() => reportActive(isActive), [isActive]);

  const warn = (title: string, error: unknown, otherwise: string) => {
    const message = (error as Error).message || otherwise;
    useToastStore.getState().addToast({ type: "error", title, message, duration: TOAST_MS });
  };
  const start = () =>
    recorder.startRecording().catch((error) => warn(texts.inputFailedTitle, error, texts.micUnavailable));
  // Serves both the first recognition and a retry, and never rejects for a failed one. A cancelled
  // recording gives an empty text, which is not passed on.
  const write = async (recognition: Promise<string>) => {
    try {
      const text = await recognition;
      if (text) onResult(text);
    } catch (error) {
      warn(texts.recognizeFailedTitle, error, texts.recognizeFailed);
    }
  };
  const finish = () => {
    // By the second click of a double click, the recording has stopped; stopping it again would report an error.
    if (recorder.status.getState().state === "recording") void write(recorder.stopRecording());
  };
  const finishInTime = useEffectEvent(finish);
  // When the microphone is taken away, the words up to then are still recognized, as if the user
  // had pressed finish.
  useEffect(() => recorder.cutShort.on(() => finishInTime()), [recorder]);
  useEffect(() => {
    // The limit runs from the moment the state becomes "recording". Leaving that state clears the
    // timer, so it cannot cut short a later recording.
    if (state !== "recording") return;
    const timer = setTimeout(finishInTime, MAX_RECORD_SECONDS * 1000);
    return () => clearTimeout(timer);
  }, [state]);

  if (!isActive) {
    return (
      <Tooltip label={errorMsg || texts.input}>
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label={texts.input}
          disabled={state === "starting"}
          className={state === "error" ? "text-danger" : undefined}
          onClick={start}
        >
          <Mic size={16} />
        </Button>
      </Tooltip>
    );
  }
  // Retry sends the same recording again, while discard and cancel abort it and return to the
  // plain button. Finish takes the focus, so the keyboard can end the recording at once.
  return (
    <div className="-my-1 flex h-10 items-center gap-1.5 rounded-full border border-border-strong bg-sunken px-1.5">
      <p role="status" className="flex items-center gap-1.5 pl-1.5 text-list text-secondary">
        {state === "recording" ? (
          <>
            <Mic size={15} className="animate-pulse text-danger" />
            <span className="sr-only">{texts.recording}</span>
            <Clock />
          </>
        ) : state === "uploading" ? (
          <>
            <LoaderCircle size={15} className="animate-spin text-accent" />
            {texts.recognizing}
          </>
        ) : (
          <>
            <CircleAlert size={15} className="text-danger" />
            {texts.notRecognized}
          </>
        )}
      </p>
      {state === "unrecognized" && (
        <>
          <IconButton
            label={texts.discardRecording}
            size="icon-xs"
            onClick={() => recorder.cancelRecording()}
          >
            <X size={16} />
          </IconButton>
          <IconButton label={t.common.retry} size="icon-xs" onClick={() => void write(recorder.recognize())}>
            <RotateCw size={16} />
          </IconButton>
        </>
      )}
      {state === "recording" && (
        <>
          <IconButton label={texts.cancelRecording} size="icon-xs" onClick={() => recorder.cancelRecording()}>
            <X size={16} />
          </IconButton>
          <IconButton
            autoFocus
            label={texts.finishRecording}
            size="icon-xs"
            className="text-success hover:text-success"
            onClick={finish}
          >
            <Check size={17} />
          </IconButton>
        </>
      )}
    </div>
  );
}

/** How long the recording has been running. */
function Clock() {
  // The clock is mounted only while recording, so each recording starts it from zero.
  const [start] = useState(() => performance.now());
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => {
      // Measured from the start instead of counting ticks, so late or skipped ticks do not make
      // the clock fall behind.
      const elapsed = Math.floor((performance.now() - start) / 1000);
      // Capped, so a slow stop at the limit does not show more than 59 seconds.
      setSeconds(Math.min(MAX_RECORD_SECONDS, elapsed));
    }, CLOCK_MS);
    return () => clearInterval(timer);
  }, [start]);
  // Hidden from screen readers: one would read the time aloud every second, into the microphone.
  return (
    <span aria-hidden className="tabular-nums">
      {formatDuration(seconds)}
    </span>
  );
}

function formatDuration(seconds: number): string {
  // 7 seconds become "00:07", and 75 would become "01:15".
  return [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, "0")).join(":");
}
