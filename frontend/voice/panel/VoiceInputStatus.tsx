/*
 * Builds a microphone button whose popover shows the status, a device list, the input level and a
 * reconnect button. The data come from hands.store, and both the device list and the reconnect
 * button act through hands.start. Because some fields change many times a second, the popover
 * subscribes without them, while LevelMeter and SignalLine subscribe to them on their own.
 */
import { Mic, MicOff, RotateCw } from "lucide-react";
import { Popover } from "radix-ui";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { Select } from "../../shell/ui/Select.tsx";
import type { HandsFreeVoice, HandsFreeVoiceState } from "../listening/HandsFreeVoice.ts";

/** Stands for the system's default microphone, whose ID is empty: a Radix menu cannot have an empty value. */
const DEFAULT_DEVICE = "default";

/** Leaves out the fields that change many times a second: each change would draw the whole popover again. */
const slowParts = ({ level: _, probability: __, ...state }: HandsFreeVoiceState) => state;

/**
 * The phase is checked first, since a pause or a warning says little about a microphone that is
 * not running. After that a pause hides a warning, and a warning hides a notice.
 */
function useStatusText({ phase, paused, warning, notice }: ReturnType<typeof slowParts>): string {
  const { microphone, voice } = useTexts(compactPanelTexts);
  if (phase === "error") return microphone.statusError;
  if (phase === "starting") return voice.starting;
  if (phase === "off") return microphone.statusOff;
  if (paused) return microphone.statusPaused;
  if (warning) return microphone.statusCheckInput;
  return notice ? microphone.statusUnrecognized : microphone.statusConnected;
}

/** A button with a popover that tells how the microphone is doing, and where the user can choose another. */
export function VoiceInputStatus({ hands }: { hands: HandsFreeVoice }) {
  const { microphone: texts } = useTexts(compactPanelTexts);
  // slowParts builds a new object with each call. useShallow compares the fields and keeps the
  // earlier object while they are equal; without it each change of the level would still count as
  // a change here.
  const state = useStore(hands.store, useShallow(slowParts));
  const { phase, recognizing, microphone, devices, deviceId, error, warning, notice } = state;
  const status = useStatusText(state);
  // The browser's own "default" entry is dropped because the menu already has a fixed option for
  // the system default. Entries without an ID cannot be chosen and are dropped too.
  const listed = devices.filter((device) => device.deviceId && device.deviceId !== "default");
  // Turns the menu's value for the default microphone back into the empty ID.
  const connect = (device: string) => void hands.start(device === DEFAULT_DEVICE ? "" : device);
  // The most serious message wins: an error before a warning, a warning before a notice.
  const problem = error || warning || notice;
  // If the stored device is no longer listed, the menu shows the default option, which changes the
  // display but not the microphone. A device without a label is named by its place in the filtered
  // list, counted from 1. Choosing and reconnecting are locked during recognition, so neither can
  // restart the microphone in the middle of it.
  return (
    <Popover.Root>
      <Popover.Trigger asChild>
        <IconButton label={texts.settings} title={format(texts.settingsWithStatus, { status })}>
          {phase === "error" ? <MicOff size={18} className="text-danger" /> : <Mic size={18} />}
        </IconButton>
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          align="end"
          sideOffset={8}
          collisionPadding={12}
          aria-label={texts.settings}
          className="anchored-layer z-(--tavo-layer-menu) flex w-80 flex-col gap-3 rounded-dialog border border-border bg-card p-4 text-list shadow-menu outline-none"
        >
          <p className="font-semibold text-h3">{status}</p>
          <div className="flex flex-col gap-1.5">
            <label htmlFor="voice-input-device" className="text-secondary">
              {texts.inputDevice}
            </label>
            <Select
              id="voice-input-device"
              value={listed.some((device) => device.deviceId === deviceId) ? deviceId : DEFAULT_DEVICE}
              disabled={recognizing}
              onChange={connect}
              options={[
                { value: DEFAULT_DEVICE, label: texts.systemDefault },
                ...listed.map(({ deviceId, label }, index) => ({
                  value: deviceId,
                  label: label || format(texts.deviceFallback, { index: index + 1 }),
                })),
              ]}
            />
            <p className="truncate text-muted text-note" title={microphone?.label}>
              {microphone ? format(texts.current, { name: microphone.label }) : texts.notConnected}
            </p>
          </div>
          <div className="flex flex-col gap-1.5">
            <span className="text-secondary">{texts.inputLevel}</span>
            <LevelMeter hands={hands} />
            <SignalLine hands={hands} />
          </div>
          {problem && (
            <p role="status" className={error ? "text-danger" : "text-warning"}>
              {problem}
            </p>
          )}
          <Button variant="outline" disabled={recognizing} onClick={() => void hands.start()}>
            <RotateCw size={14} />
            {texts.reconnect}
          </Button>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/**
 * A component of its own, so that a new level redraws only the meter. Without min and max a meter
 * element runs from 0 to 1.
 */
function LevelMeter({ hands }: { hands: HandsFreeVoice }) {
  const { inputLevelAria } = useTexts(compactPanelTexts).microphone;
  const level = useStore(hands.store, (state) => state.level);
  return <meter aria-label={inputLevelAria} value={level} className="voice-meter" />;
}

function SignalLine({ hands }: { hands: HandsFreeVoice }) {
  const texts = useTexts(compactPanelTexts).microphone;
  const paused = useStore(hands.store, (state) => state.paused);
  // Rounded inside the selector, so that small changes cause no render: 0.871 and 0.874 both give
  // 87.
  const percent = useStore(hands.store, ({ probability }) => Math.round(probability * 100));
  // Undefined without a microphone, which leaves the last part of the line out. A rate of 44100 is
  // shown as 44.1 kHz.
  const sampleRate = useStore(hands.store, ({ microphone }) => microphone?.sampleRate);
  return (
    <p className="text-muted text-note tabular-nums">
      {paused ? texts.levelWhilePaused : format(texts.speechProbability, { percent })}
      {sampleRate && ` · ${sampleRate / 1000} kHz`}
    </p>
  );
}
