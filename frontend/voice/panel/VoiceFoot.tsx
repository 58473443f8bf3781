/*
 * Joins panel.store, the microphone's own store and the run status from the chat store into one
 * display. The upper place holds either the microphone failure, the wave or the confirm bar. Below
 * it StateLine picks one sentence by priority, beside buttons for what the user can do at the
 * moment. Clicks only call methods of the panel or its voice, and the display follows when a store
 * changes.
 */
import { KeyRound, MicOff, RotateCw, Square, VolumeX } from "lucide-react";
import { useStore } from "zustand";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { Button } from "../../shell/ui/Button.tsx";
import type { CompactPanel } from "./CompactPanel.ts";
import { VoiceConfirmBar } from "./VoiceConfirmBar.tsx";
import { Waveform } from "./Waveform.tsx";

/**
 * The lower part of the voice panel: the microphone's sound as a wave, one line on what the panel is doing, and the
 * text that waits to be confirmed.
 */
export function VoiceFoot({ panel }: { panel: CompactPanel }) {
  // Undefined means that nothing waits to be confirmed. A microphone error takes the place of the
  // bar but does not clear the text here, so the bar can return after the error.
  const confirmText = useStore(panel.store, (state) => state.confirmText);
  const phase = useStore(panel.voice.store, (state) => state.phase);
  const isConversation = useStore(panel.store, (state) => state.conversationId !== undefined);
  // Worked out once and passed on to StateLine, so that the line and the stop button agree.
  const isRunning = useIsRunning(panel);
  const isSpeaking = useStore(panel.store, (state) => state.speaking);
  const isKeyRefused = useStore(panel.store, (state) => state.isKeyRefused);
  // The confirm bar has a retry button of its own, so this one is shown only without that bar.
  const canRetry = useStore(panel.store, (state) => state.isUnrecognized && state.confirmText === undefined);
  const { conversation: texts, gateway, confirm } = useTexts(compactPanelTexts);
  // The buttons do not exclude each other: while an answer is spoken and its run still goes on,
  // both stop buttons are shown. The row keeps its minimum height without buttons, so the wave
  // above does not jump.
  return (
    <>
      {phase === "error" ? (
        <MicrophoneFailure panel={panel} />
      ) : confirmText === undefined ? (
        <Waveform hands={panel.voice} isSmall={isConversation} />
      ) : (
        <VoiceConfirmBar
          text={confirmText}
          onSend={() => panel.confirm()}
          onRetry={() => panel.retryRecognition()}
          onCancel={() => panel.dismissConfirm()}
        />
      )}
      <div className="flex min-h-11 flex-wrap items-center justify-center gap-3">
        <StateLine panel={panel} isRunning={isRunning} />
        {canRetry && (
          <Button variant="outline" className="h-11 px-4 text-h3" onClick={() => panel.retryRecognition()}>
            <RotateCw size={16} />
            {confirm.retry}
          </Button>
        )}
        {isKeyRefused && (
          <Button variant="outline" className="h-11 px-4 text-h3" onClick={() => panel.changeKey()}>
            <KeyRound size={16} />
            {gateway.changeKey}
          </Button>
        )}
        {isSpeaking && (
          <Button variant="outline" className="h-11 px-4 text-h3" onClick={() => panel.stopBroadcastAndAsk()}>
            <VolumeX size={18} />
            {texts.stopBroadcastAndAsk}
          </Button>
        )}
        {isRunning && (
          <Button variant="outline" className="h-11 px-4 text-h3" onClick={() => panel.stopGenerating()}>
            <Square size={14} />
            {texts.stopGenerating}
          </Button>
        )}
      </div>
    </>
  );
}

function useIsRunning(panel: CompactPanel): boolean {
  const id = useStore(panel.store, (state) => state.conversationId);
  // Returns a boolean, so text that streams into the chat store causes no new render until the
  // status itself changes. A conversation that the chat store does not hold counts as not running.
  return useChatStore(({ conversations }) => id !== undefined && conversations[id]?.status === "running");
}

/** One line on what the panel is doing; a notice replaces it for a moment. */
function StateLine({ panel, isRunning }: { panel: CompactPanel; isRunning: boolean }) {
  const { voice, conversation } = useTexts(compactPanelTexts);
  // Takes the whole state because the line depends on many of its fields. The voice store also
  // carries the fast-changing level, so its fields are selected one by one below.
  const state = useStore(panel.store);
  const phase = useStore(panel.voice.store, (hands) => hands.phase);
  const unheard = useStore(panel.voice.store, (hands) => hands.notice);
  const warning = useStore(panel.voice.store, (hands) => hands.warning);
  const isHome = state.conversationId === undefined;
  // The first match wins, so the order of these checks is the priority. If an answer is spoken
  // while its run goes on, the line tells of the speaking and not of the running.
  const say = () => {
    // The live text can still be empty when recognition begins; until then a general text stands
    // in.
    if (state.recognizing) return state.liveText || (isHome ? voice.recognizing : conversation.recognizing);
    if (state.notice) return state.notice;
    if (phase === "starting" || state.gateway === "checking") return voice.startingDevice;
    // Stands before the checks for speaking and running, so a microphone that is off is reported
    // even during an answer.
    if (phase === "off" || phase === "error") return voice.microphoneOff;
    if (phase === "capturing") return isHome ? voice.capturing : conversation.keepSpeaking;
    if (state.speaking) return isHome ? voice.speaking : conversation.broadcasting;
    if (state.asking) return conversation.broadcastStoppedAsk;
    // A notice from the microphone outranks a run, while a warning gives way to it and replaces
    // only the listening text.
    if (unheard) return unheard;
    if (isRunning) return isHome ? voice.thinking : conversation.replying;
    if (warning) return warning;
    return isHome ? voice.listening : conversation.listening;
  };
  return (
    <p role="status" className="max-w-220 text-center text-[20px] text-secondary leading-8">
      {say()}
    </p>
  );
}

/**
 * Stays until the phase leaves "error". The button starts the microphone without naming a device,
 * and the store's error text is added to the general message.
 */
function MicrophoneFailure({ panel }: { panel: CompactPanel }) {
  const { voice, microphone } = useTexts(compactPanelTexts);
  const error = useStore(panel.voice.store, (state) => state.error);
  return (
    <section
      role="alert"
      className="voice-enter flex w-full max-w-220 items-center gap-4 rounded-[20px] border border-border-strong bg-card px-5 py-4 shadow-menu"
    >
      <MicOff size={24} className="shrink-0 text-danger" />
      <div className="min-w-0 flex-1">
        <h2 className="font-semibold text-[18px]">{voice.microphoneUnavailableTitle}</h2>
        <p className="text-body text-secondary">
          {voice.microphoneUnavailableMessage} · {error}
        </p>
      </div>
      <Button className="h-11 px-5 text-h3" onClick={() => void panel.voice.start()}>
        <RotateCw size={16} />
        {microphone.reconnect}
      </Button>
    </section>
  );
}
