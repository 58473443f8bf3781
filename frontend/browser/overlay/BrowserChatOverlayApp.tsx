/*
 * Draws the floating chat from a state that the host supplies, and sends messages back through the
 * same bridge. `useOverlayState` holds the latest state, which is handed down to the status line,
 * the transcript and the message box, none of which changes it. The dock goes from expanded
 * through leaving to minimized and back to expanded. The unsent text lives in the outermost
 * component, because the message box is unmounted while the dock is minimized.
 */
import { ArrowUp, ChevronDown, ChevronUp, LoaderCircle, MessageCircle, Minus } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { type BrowserChatOverlayState, INITIAL_OVERLAY_STATE } from "../../../shared/browserWindows.ts";
import { MessageGroup } from "../../messages/MessageGroup.tsx";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { Button, type ButtonProps } from "../../shell/ui/Button.tsx";
import { applyAppearance } from "../pages/mountPage.tsx";
import { latestMessageLine } from "./statusLabel.ts";
import { useDockSize } from "./useDockSize.ts";
import "./overlay.css";

const NEAR_END_PX = 32;

/**
 * The chat that floats over a web page: the agent's last answer, and a box for the next message. This page has no
 * access to the API.
 */
export function BrowserChatOverlayApp() {
  const { overlay } = useTexts(browserTexts);
  const state = useOverlayState();
  // `leaving` lasts while the closing animation runs; its end sets `minimized`.
  const [form, setForm] = useState<"expanded" | "leaving" | "minimized">("expanded");
  const [isFolded, setFolded] = useState(false);
  const [text, setText] = useState("");
  const hasMessage = state.latestMessageGroup !== null;
  const dock = useDockSize(form === "minimized", hasMessage);

  // The key differs from that of the dock below, so React makes a new `main` element instead of
  // reusing the old one.
  if (form === "minimized") {
    return (
      <main key="trigger" ref={dock} className="overlay-trigger">
        <title>{overlay.title}</title>
        <button type="button" onClick={() => setForm("expanded")}>
          <MessageCircle size={14} />
          {overlay.restoreDialog}
        </button>
      </main>
    );
  }
  return (
    <main
      ref={dock}
      data-leaving={form === "leaving" || undefined}
      className="overlay-dock"
      onAnimationEnd={({ target, currentTarget }) => {
        // Animation events bubble, so one that ends inside the dock must not minimize it.
        if (target === currentTarget && form === "leaving") setForm("minimized");
      }}
    >
      <title>{overlay.title}</title>
      <header className="flex h-9 shrink-0 items-center gap-2 pr-1.5 pl-4 text-list">
        <Status state={state} />
        {hasMessage && (
          <DockButton
            label={isFolded ? overlay.expandLatestMessage : overlay.collapseLatestMessage}
            aria-expanded={!isFolded}
            onClick={() => setFolded(!isFolded)}
          >
            {isFolded ? <ChevronUp size={15} /> : <ChevronDown size={15} />}
          </DockButton>
        )}
        <DockButton label={overlay.collapseDialog} onClick={() => setForm("leaving")}>
          <Minus size={15} />
        </DockButton>
      </header>
      {hasMessage && <Transcript state={state} isFolded={isFolded} />}
      <MessageBox state={state} text={text} onChange={setText} />
    </main>
  );
}

function useOverlayState(): BrowserChatOverlayState {
  const [state, setState] = useState(INITIAL_OVERLAY_STATE);
  useEffect(() => {
    const host = window.__TAVOAGENT_BROWSER_CHAT_OVERLAY__;
    // Serves both the first answer and later events. A state without an appearance leaves the
    // present one as it is.
    const take = (next: BrowserChatOverlayState) => {
      if (next.appearance) applyAppearance(next.appearance);
      setState(next);
    };
    // If the first request fails, the initial state stays until an event comes.
    host?.getState().then(take, () => {});
    return host?.onStateChanged(take);
  }, []);
  return state;
}

/** Uses the browser's own tooltip (`title`): one of ours would be cut off at the edge of the overlay's frame. */
function DockButton({ label, ...properties }: ButtonProps & { label: string }) {
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      aria-label={label}
      title={label}
      className="-ml-1.5"
      {...properties}
    />
  );
}

function Status({ state: { isRunning, latestMessageGroup } }: { state: BrowserChatOverlayState }) {
  const { overlay } = useTexts(browserTexts);
  // While a task runs, the line is left empty, which also hides the label before it. Otherwise an
  // empty line falls back to a general text.
  const line = isRunning ? "" : latestMessageLine(latestMessageGroup);
  return (
    <p role="status" className="flex min-w-0 flex-1 items-center gap-2 text-muted">
      {isRunning && (
        <LoaderCircle
          role="img"
          aria-label={overlay.taskRunning}
          size={14}
          className="animate-spin text-accent"
        />
      )}
      {line && <span className="shrink-0 font-medium text-secondary">{overlay.recentOneLabel}</span>}
      <span className="truncate">
        {isRunning ? overlay.statusProcessing : line || overlay.statusLatestMessage}
      </span>
    </p>
  );
}

/** Follows a growing answer until the reader scrolls up. */
function Transcript({ state, isFolded }: { state: BrowserChatOverlayState; isFolded: boolean }) {
  const { locale } = useI18n();
  const { overlay } = useTexts(browserTexts);
  const scroller = useRef<HTMLElement>(null);
  // A ref rather than state, as scrolling could otherwise render the messages again.
  const follows = useRef(true);
  const messages = state.latestMessageGroup ?? [];
  // The first message's id stands for the turn: messages added behind it don't restart the effect,
  // so a reader who has scrolled up is left alone.
  const turnId = messages[0]?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new turn is followed anew
  useLayoutEffect(() => {
    follows.current = true;
    const element = scroller.current;
    if (!element?.firstElementChild) return;
    // The content is observed, since the scroller's own box needn't grow with it. An observer also
    // reports once when it starts, which brings a new turn to its end.
    const observer = new ResizeObserver(() => follows.current && element.scrollTo(0, element.scrollHeight));
    observer.observe(element.firstElementChild);
    return () => observer.disconnect();
  }, [turnId]);
  return (
    <section
      ref={scroller}
      aria-label={overlay.statusLatestMessage}
      hidden={isFolded}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
      tabIndex={0}
      className="overlay-transcript overlay-scroll"
      style={{ "--target-height": `${state.bounds?.height ?? 0}px` } as CSSProperties}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With a height of 1000 and a view of 400, scrollTop 580 leaves 20 and keeps following,
        // while 500 leaves 100 and stops it. Scrolling back to the end resumes it.
        follows.current = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
      }}
    >
      <div>
        {/* Drawn without its conversation, so that the messages offer no actions that would need the API. */}
        <MessageGroup key={locale} messages={messages} workspacePath={state.workspacePath} outputsRev={0} />
      </div>
    </section>
  );
}

interface MessageBoxProps {
  state: BrowserChatOverlayState;
  text: string;
  onChange: (text: string) => void;
}

function MessageBox({ state: { conversationId, isRunning }, text, onChange }: MessageBoxProps) {
  const { overlay } = useTexts(browserTexts);
  const isEmpty = text.trim() === "";
  const send = () => {
    if (isEmpty) return;
    // Emptied before the host answers, so that a second Enter doesn't send the same text twice. If
    // the call fails, the text is put back.
    onChange("");
    window.__TAVOAGENT_BROWSER_CHAT_OVERLAY__?.submit({ text, conversationId }).catch(() => onChange(text));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter makes a new line, and an Enter during composition confirms the input method's
    // characters, so neither sends.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    // Also applies to an empty box, where Enter would otherwise add a line.
    event.preventDefault();
    send();
  };
  return (
    <div className="overlay-message-box">
      <textarea
        rows={1}
        aria-label={overlay.continueDialog}
        placeholder={isRunning ? overlay.placeholderRunning : overlay.placeholderIdle}
        value={text}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={onKeyDown}
      />
      <Button
        size="icon"
        aria-label={overlay.send}
        title={overlay.send}
        disabled={isEmpty}
        className="rounded-card"
        onClick={send}
      >
        <ArrowUp size={17} />
      </Button>
    </div>
  );
}
