import { createStore } from "zustand/vanilla";
import { hasUsableModel } from "../../chat/models/useConversationModel.ts";
import { navigateToChatWithInput } from "../../chat/openConversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { runBackendChat } from "../../run/backendChat.ts";
import { confirmAsked } from "../../run/confirmations/pendingConfirmations.ts";
import { RunRefusedError } from "../../run/RunRefusedError.ts";
import { steerChatMessage } from "../../run/steerChatMessage.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { HandsFreeVoice } from "../listening/HandsFreeVoice.ts";
import { BroadcastPlayback } from "../speech/BroadcastPlayback.ts";
import { dedupeRepeatedText, hasMeaningfulText } from "../speech/recognizedText.ts";
import {
  hasSpeechService,
  readSpeechKey,
  SpeechGatewayError,
  saveSpeechKey,
} from "../speech/speechGateway.ts";
import { streamAsr } from "../speech/streamAsr.ts";
import { spokenAnswerOf } from "./compactRows.ts";
import { ensureDigitalHumanProject } from "./digitalHumanProject.ts";
import type { FeatureId } from "./features.ts";
import { claimTextDispatch, releaseTextDispatch } from "./textDispatch.ts";

const RECOGNITION_LIMIT_MS = 45_000;
/** After speaking, the microphone stays paused for this long: the room still echoes the last words. */
const PAUSE_AFTER_SPEAKING_MS = 300;
const NOTICE_MS = 4000;
const HOME_DISPATCH_KEY = "compact-home";

const log = createLogger("compactPanel");

interface CompactPanelState {
  /** Whether the speech service can be used. "missing" means that this installation has no address for it. */
  gateway: "checking" | "missing" | "needs-key" | "ready";
  /** The speech service has refused the stored key. */
  isKeyRefused: boolean;
  /** Undefined while the panel shows its home screen. */
  conversationId?: string;
  feature?: FeatureId;
  /** What the user has said. It is sent once he confirms it. */
  confirmText?: string;
  /** The words recognised so far, while an utterance is being recognised. */
  liveText: string;
  recognizing: boolean;
  /** The last utterance could not be turned into text; `retryRecognition` tries again. */
  isUnrecognized: boolean;
  speaking: boolean;
  /** The user has stopped the spoken answer to ask something else. */
  asking: boolean;
  report?: { messageId: string; code: string };
  notice: string;
}

/** The voice panel, from its opening to its closing: what it hears becomes questions, and it speaks the answers. */
export class CompactPanel {
  readonly store = createStore<CompactPanelState>(() => ({
    gateway: "checking",
    isKeyRefused: false,
    liveText: "",
    recognizing: false,
    isUnrecognized: false,
    speaking: false,
    asking: false,
    notice: "",
  }));
  readonly voice = new HandsFreeVoice((wav) => void this.recognizeUtterance(wav));
  readonly #playback = new BroadcastPlayback((speaking) => this.#followSpeaking(speaking));
  readonly #stopFollowing = useChatStore.subscribe(() => this.#speakAnswer());
  readonly #stopHearingQuestions = confirmAsked.on(({ conversationId }) =>
    this.#announceQuestion(conversationId),
  );
  #isDisposed = false;
  #recording: Blob | undefined;
  /** The text that already waited to be confirmed when this utterance was recorded. The new words are put after it. */
  #heardBefore = "";
  #recognition: AbortController | undefined;
  /** Set while the conversation for the first question is being created. Further questions wait for it. */
  #opening: Promise<void> | undefined;
  #resumeTimer: ReturnType<typeof setTimeout> | undefined;
  #noticeTimer: ReturnType<typeof setTimeout> | undefined;
  #spokenState: unknown;

  /** Asks the page that shows the panel to close it. The page then calls `dispose`. */
  readonly close: () => void;

  constructor(close: () => void) {
    this.close = close;
  }

  /** Opens the microphone, unless the speech service has no address or no key. */
  async start(): Promise<void> {
    if (!hasSpeechService()) return this.store.setState({ gateway: "missing" });
    const key = await readSpeechKey().catch(() => null);
    if (this.#isDisposed) return;
    this.store.setState({ gateway: key ? "ready" : "needs-key" });
    if (key) await this.voice.start();
  }

  async saveKey(key: string): Promise<void> {
    await saveSpeechKey(key);
    await this.start();
  }

  /** Asks the user for another key. The microphone stays closed until he has given one. */
  changeKey(): void {
    this.voice.stop();
    this.store.setState({ gateway: "needs-key", isKeyRefused: false });
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#stopFollowing();
    this.#stopHearingQuestions();
    this.#recognition?.abort();
    clearTimeout(this.#resumeTimer);
    clearTimeout(this.#noticeTimer);
    this.#playback.dispose();
    this.voice.dispose();
  }

  selectFeature(feature: FeatureId): void {
    this.store.setState((state) => ({ feature: state.feature === feature ? undefined : feature }));
  }

  openReport(messageId: string, code: string): void {
    this.store.setState({ report: { messageId, code } });
  }

  closeReport(): void {
    this.store.setState({ report: undefined });
  }

  async recognizeUtterance(wav: Blob): Promise<void> {
    this.#recognition?.abort();
    const recognition = new AbortController();
    const { signal } = recognition;
    this.#recognition = recognition;
    if (wav !== this.#recording) this.#heardBefore = this.store.getState().confirmText ?? "";
    this.#recording = wav;
    const timer = setTimeout(() => recognition.abort("timeout"), RECOGNITION_LIMIT_MS);
    this.store.setState({ recognizing: true, isUnrecognized: false, liveText: "" });
    const { notices } = getTexts(compactPanelTexts);
    let heard = "";
    try {
      const text = await streamAsr(
        wav,
        (piece) => {
          if (signal.aborted) return;
          heard += piece;
          this.store.setState({ liveText: dedupeRepeatedText(heard) });
        },
        signal,
      );
      const piece = dedupeRepeatedText(text);
      if (signal.aborted) return;
      this.store.setState({ isKeyRefused: false });
      if (hasMeaningfulText(piece))
        this.store.setState({ confirmText: `${this.#heardBefore} ${piece}`.trim() });
      else this.#notify(notices.notHeard);
    } catch (error) {
      if (this.#recognition === recognition) this.store.setState({ isUnrecognized: true });
      if (error instanceof SpeechGatewayError) this.store.setState({ isKeyRefused: error.status === 401 });
      if (signal.reason === "timeout") this.#notify(notices.asrTimeout);
      // A `TypeError` means that the connection broke. Its message is the browser's, in English, so the user gets ours.
      else if (!signal.aborted)
        this.#notify((!(error instanceof TypeError) && messageOf(error)) || notices.asrFailed);
    } finally {
      clearTimeout(timer);
      if (this.#recognition === recognition) {
        this.#recognition = undefined;
        this.store.setState({ recognizing: false, liveText: "" });
        // When the user has an utterance recognised once more, the microphone already listens for the next one, and
        // `finishRecognizing` would drop that.
        if (this.voice.store.getState().recognizing) this.voice.finishRecognizing();
      }
    }
  }

  /** Has the last utterance recognised once more. */
  retryRecognition(): void {
    if (this.#recording) void this.recognizeUtterance(this.#recording);
    else this.#notify(getTexts(compactPanelTexts).notices.pleaseRepeat);
  }

  confirm(): void {
    const { confirmText = "" } = this.store.getState();
    this.dismissConfirm();
    void this.sendCompactText(confirmText);
  }

  dismissConfirm(): void {
    this.#heardBefore = "";
    this.store.setState({ confirmText: undefined });
  }

  /** Speaks nothing more of this answer, and waits for the next question. */
  stopBroadcastAndAsk(): void {
    this.#playback.stopBroadcast();
    this.store.setState({ asking: true });
  }

  stopGenerating(): void {
    const { conversationId } = this.store.getState();
    this.#playback.stopBroadcast();
    if (conversationId) useChatStore.getState().cancelStreaming(conversationId);
  }

  readAloud(text: string): void {
    this.#playback.replay(text);
  }

  async sendCompactText(spoken: string): Promise<void> {
    const text = spoken.trim();
    if (!text) return;
    if (!this.store.getState().conversationId) {
      const { feature } = this.store.getState();
      const { home } = getTexts(compactPanelTexts);
      const question = feature
        ? format(home.featurePrompt, { feature: home.features[feature].title, text })
        : text;
      if (!claimTextDispatch(HOME_DISPATCH_KEY, question)) return;
      if (!this.#opening) {
        this.#opening = this.#openConversation(question).finally(() => {
          this.#opening = undefined;
        });
        return this.#opening;
      }
      await this.#opening;
    }
    const { conversationId } = this.store.getState();
    if (conversationId && claimTextDispatch(conversationId, text)) await this.#ask(conversationId, text);
  }

  async #openConversation(question: string): Promise<void> {
    if (!(await hasUsableModel(null))) {
      releaseTextDispatch(HOME_DISPATCH_KEY);
      navigateToChatWithInput(question);
      useSettingsStore.getState().openSystemSettings("ai-services");
      // If this panel was closed meanwhile, `close` would close the one that was opened after it.
      if (!this.#isDisposed) this.close();
      return;
    }
    const workspacePath = await ensureDigitalHumanProject();
    const conversationId = useChatStore.getState().createConversation(workspacePath);
    useSettingsStore.getState().setViewMode("chat");
    this.store.setState({ conversationId, feature: undefined });
    void this.#run(conversationId, question, workspacePath);
  }

  async #ask(conversationId: string, text: string): Promise<void> {
    if (useChatStore.getState().conversations[conversationId]?.status !== "running") {
      this.store.setState({ asking: false });
      void this.#run(conversationId, text);
      return;
    }
    try {
      await steerChatMessage(conversationId, text);
      this.store.setState({ asking: false });
    } catch (error) {
      log.warn("A question could not join the running turn", error);
      this.#giveBack(conversationId, text);
      const { steerFailedTitle, steerFailedDetail } = getTexts(compactPanelTexts).notices;
      showError(steerFailedTitle, steerFailedDetail);
    }
  }

  async #run(conversationId: string, text: string, workspacePath?: string): Promise<void> {
    try {
      await runBackendChat(conversationId, text, { ...(workspacePath && { workspacePath }) });
    } catch (error) {
      const { sendFailedTitle, sendFailedDetail } = getTexts(compactPanelTexts).notices;
      if (error instanceof RunRefusedError) this.#giveBack(conversationId, text);
      showError(sendFailedTitle, messageOf(error) || sendFailedDetail);
    }
  }

  /** Puts a text that could not be sent back into the confirm bar. */
  #giveBack(conversationId: string, text: string): void {
    releaseTextDispatch(conversationId);
    // The text may come from several recordings. If the user has the last one recognised again, its words must not
    // replace the whole text.
    this.#recording = undefined;
    this.store.setState({ confirmText: text });
  }

  #notify(notice: string): void {
    clearTimeout(this.#noticeTimer);
    this.store.setState({ notice });
    this.#noticeTimer = setTimeout(() => this.store.setState({ notice: "" }), NOTICE_MS);
  }

  /** Pauses the microphone while the panel speaks, or the panel would answer its own voice. */
  #followSpeaking(speaking: boolean): void {
    this.store.setState({ speaking });
    clearTimeout(this.#resumeTimer);
    if (speaking) this.voice.setPaused(true);
    else if (!this.#isDisposed) {
      this.#resumeTimer = setTimeout(() => this.voice.setPaused(false), PAUSE_AFTER_SPEAKING_MS);
    }
  }

  /** Called at every change of the chat store, so that each sentence is spoken as soon as it is written. */
  #speakAnswer(): void {
    const { conversationId } = this.store.getState();
    const conversation = conversationId && useChatStore.getState().conversations[conversationId];
    if (!conversation || conversation === this.#spokenState) return;
    this.#spokenState = conversation;
    const answer = spokenAnswerOf(conversation);
    if (answer) this.#playback.update(answer);
  }

  /**
   * The run now waits for the user's permission. The answer is treated as complete, so that he hears its last sentence
   * to the end.
   */
  #announceQuestion(conversationId: string): void {
    if (conversationId !== this.store.getState().conversationId) return;
    const conversation = useChatStore.getState().conversations[conversationId];
    const answer = conversation && spokenAnswerOf(conversation);
    if (answer) this.#playback.update({ ...answer, running: false });
  }
}

function showError(title: string, message: string): void {
  useToastStore.getState().addToast({ type: "error", title, message, duration: 4000 });
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error ?? "");
}
