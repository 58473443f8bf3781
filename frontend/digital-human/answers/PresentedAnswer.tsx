/*
 * Sorts a turn with `partsOf` and decides for each part whether it goes into the collapsible box,
 * directly below it, or into the markdown text. The one state kept is the user's choice to open or
 * close the box. The rest is derived from the message on each render, so a text can move from the
 * markdown into the box as later parts arrive. The `ForVisitors` context is read both here and in
 * the status icon: it withholds thoughts and failure lines, and gives failed calls a milder
 * colour.
 */
import {
  Brain,
  Check,
  ChevronDown,
  ChevronRight,
  CircleAlert,
  LoaderCircle,
  Users,
  Wrench,
} from "lucide-react";
import { memo, type ReactNode, useContext, useState } from "react";
import type { ChatAssistantMessage, ChatToolCall, TimelineTextPart } from "../../../shared/conversation.ts";
import { textOf, withoutExplanation } from "../../conversations/messages/loadedMessages.ts";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { getFriendlyToolName } from "../../messages/tools/toolNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import "./answers.css";
import { ForVisitors } from "./ForVisitors.ts";
import { failedLines } from "./failedLines.ts";
import { type CallPart, partsOf } from "./partsOf.ts";

interface PresentedAnswerProps {
  /**
   * `memo` compares this by reference, so a streamed change shows only if the parent passes a new
   * object.
   */
  message: ChatAssistantMessage;
  /**
   * Shows the agent's remarks below the box with its tool calls, where everybody can read them. Inside the box they are
   * hidden while it is closed.
   */
  showsRemarks?: boolean;
  /** Opens the box with the agent's steps while the agent works, unless the user closes it. */
  opensAtWork?: boolean;
  /** Reduces a text to what is meant to be read. If missing, all of the text is shown. */
  shownText?: ((text: string) => string) | undefined;
}

/** One turn of the agent on the large screen: a box with what it has done, and below it the answer. */
export const PresentedAnswer = memo(function PresentedAnswer({
  message,
  showsRemarks = false,
  opensAtWork = false,
  shownText = (text) => text,
}: PresentedAnswerProps) {
  // Undefined until the user first clicks, which differs from false: only then does the default in
  // `isOpen` apply.
  const [choice, setChoice] = useState<boolean>();
  const { isStreaming = false } = message;
  const isForVisitors = useContext(ForVisitors);
  const { calls, remarks, answer, ...parts } = partsOf(message);
  // Emptied before `hasBox` is computed, so that visitors get no box for thoughts alone.
  const thoughts = isForVisitors ? [] : parts.thoughts;
  // While the agent is writing a text, nobody knows yet whether it is the answer or only a remark. It is shown like an
  // answer, so that people at the screen see it at once.
  const last = message.timeline?.at(-1);
  // Compares by identity, which works because `partsOf` filters the timeline without copying its
  // text parts. If the timeline ends with a tool call, nothing matches, and the text before that
  // call counts as an earlier remark.
  const written = isStreaming ? remarks.find((part) => part === last) : undefined;
  const earlier = remarks.filter((part) => part !== written);
  const boxed = showsRemarks ? [] : earlier;
  const hasBox = thoughts.length + calls.length + boxed.length > 0;
  // With `opensAtWork`, an untouched box is open during streaming and closes when the turn ends.
  // One click during streaming stores false, and `??` keeps that false, so the box stays closed.
  const isOpen = choice ?? (opensAtWork && isStreaming);
  const hasText = answer !== "" || remarks.length > 0;
  // The fallback to `textOf` is for messages with no answer, no remarks and no box. A finished
  // turn with remarks but no answer gets an empty text here, since its remarks already appear in
  // or below the box and would otherwise show twice.
  const text = withoutExplanation(
    answer || written?.content || (hasText || hasBox ? "" : textOf(message)),
    message,
  );
  // Expert calls are listed before other calls, each group in timeline order: tool A, expert B,
  // tool C become B, A, C. The markdown block is drawn during streaming even while the text is
  // empty.
  return (
    <div className="space-y-5">
      {hasBox && (
        <ProcessBox isWorking={isStreaming} isOpen={isOpen} onToggle={() => setChoice(!isOpen)}>
          {thoughts.map((part) => (
            <Remark key={part.id} part={part} className="text-muted italic" />
          ))}
          {[...calls.filter(({ isExpert }) => isExpert), ...calls.filter(({ isExpert }) => !isExpert)].map(
            (part) => (
              <CallRow key={part.id} part={part} />
            ),
          )}
          {boxed.map((part) => (
            <Remark key={part.id} part={part} />
          ))}
        </ProcessBox>
      )}
      {showsRemarks && earlier.map((part) => <Remark key={part.id} part={part} />)}
      {(text || isStreaming) && (
        <div className="presented-markdown">
          <MarkdownRenderer content={shownText(text)} streaming={isStreaming} />
        </div>
      )}
      {!isStreaming &&
        !isForVisitors &&
        failedLines(message).map((line) => (
          <p key={line} className="wrap-anywhere flex gap-3 text-[26px] text-warning">
            <CircleAlert size={28} className="mt-1 shrink-0" />
            {line}
          </p>
        ))}
    </div>
  );
});

interface ProcessBoxProps {
  isWorking: boolean;
  isOpen: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/**
 * Holds no state of its own, so the user's choice survives when the box disappears and returns.
 * While closed, its children are not rendered at all.
 */
function ProcessBox({ isWorking, isOpen, onToggle, children }: ProcessBoxProps) {
  const { chat: texts } = useTexts(marlunTexts);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <section className="rounded-[18px] border border-border bg-sunken text-[24px] leading-normal">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex w-full items-center gap-3 rounded-[18px] px-5 py-3 text-left text-secondary hover:text-primary"
      >
        <Chevron size={26} className="shrink-0" />
        <Brain size={26} className="shrink-0 text-accent" />
        {isWorking ? texts.thinkingStreaming : texts.thinkingAndTools}
      </button>
      {isOpen && <div className="space-y-3 px-5 pb-5">{children}</div>}
    </section>
  );
}

function Remark({
  part: { content, status },
  className = "",
}: {
  part: TimelineTextPart;
  className?: string;
}) {
  // A part with only white space draws nothing, not even the caret.
  if (!content.trim()) return null;
  return (
    <p className={`wrap-anywhere whitespace-pre-wrap text-[24px] leading-normal ${className}`}>
      {content.trim()}
      {status === "streaming" && <span className="presented-caret" />}
    </p>
  );
}

function CallRow({ part: { call, isExpert, agentName } }: { part: CallPart }) {
  const { chat: texts } = useTexts(marlunTexts);
  const Icon = isExpert ? Users : Wrench;
  // Without a record, an expert call shows its running label, but another tool shows only the
  // spinning icon.
  const isRunning = call?.isExecuting ?? isExpert;
  return (
    <div className="flex items-center gap-3">
      <ToolStatusIcon call={call} />
      <Icon size={24} className="shrink-0 text-muted" />
      <span className="min-w-0 truncate">{isExpert ? expertNameOf(call, agentName) : labelOf(call)}</span>
      {isRunning && <span className="shrink-0 text-muted">{isExpert ? texts.analyzing : texts.running}</span>}
    </div>
  );

  // Takes the first non-empty string, with the timeline part's name ahead of the call's record and
  // its input. The defaults let it work for a call without a record.
  function expertNameOf({ agentName: launched, input = {} }: Partial<ChatToolCall> = {}, name?: string) {
    const named = [name, launched, input.agent_name, input.agentName, input.agent];
    // The input's fields may hold other types, hence the check for a string.
    return named.find((value): value is string => typeof value === "string" && value !== "") ?? texts.expert;
  }

  function labelOf({ name, input }: Partial<ChatToolCall> = {}) {
    if (!name) return texts.toolCall;
    // For example, `skill_web_search` is looked up as `web_search`, and underscores left in the
    // result become spaces.
    if (name !== "use_skill") return getFriendlyToolName(name.replace(/^skill_/, "")).replaceAll("_", " ");
    // Leading slashes are dropped: `/report` gives `report`, while a name of slashes alone ends up
    // with the general skill label.
    const skill = typeof input?.skill_name === "string" ? input.skill_name.replace(/^\/+/, "") : "";
    return skill ? format(texts.skillLabel, { name: skill }) : texts.skill;
  }
}

/** A tool call without a record counts as running. */
export function ToolStatusIcon({ call }: { call: ChatToolCall | undefined }) {
  const isForVisitors = useContext(ForVisitors);
  // Tested before `isError`, so a call that is still executing spins even if an error is already
  // marked.
  if (!call || call.isExecuting)
    return <LoaderCircle size={24} className="shrink-0 animate-spin text-warning" />;
  if (call.isError)
    return <CircleAlert size={24} className={`shrink-0 ${isForVisitors ? "text-warning" : "text-danger"}`} />;
  return <Check size={24} className="shrink-0 text-success" />;
}
