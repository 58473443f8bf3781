// Draws a growing answer in the program's chat or on a plain page. `bench/messages.bench.ts` compares the two.
/// <reference path="../../frontend/styles.d.ts" />
import "../../frontend/styles/main.css";
import { createElement, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import Markdown from "react-markdown";
import remarkBreaks from "remark-breaks";
import remarkGfm from "remark-gfm";
import { drawnBlocks } from "../../frontend/messages/drawn/feature.ts";
import { MessageGroup } from "../../frontend/messages/MessageGroup.tsx";
import { installFeatures } from "../../frontend/shell/features/places.ts";
import { TooltipProvider } from "../../frontend/shell/ui/Tooltip.tsx";
import type { ChatMessage } from "../../shared/conversation.ts";

// Runs before anything is drawn, so that the first answer already has the feature.
installFeatures([drawnBlocks]);
const root = createRoot(document.getElementById("root") as HTMLElement);
const question: ChatMessage = { id: "question", role: "user", content: "Why?", timestamp: 1, loopId: "turn" };

/**
 * While streaming, the text is only in the timeline and `content` stays empty; the final answer
 * has it in both. The ids are the same on each call, so React updates the existing message as the
 * text grows and does not mount a new one.
 */
function turn(text: string, isStreaming: boolean): ReactNode {
  const answer: ChatMessage = {
    id: "answer",
    role: "assistant",
    content: isStreaming ? "" : text,
    timestamp: 1,
    loopId: "turn",
    isStreaming,
    toolCalls: [],
    timeline: [{ id: "text", type: "text", content: text, status: isStreaming ? "streaming" : "final" }],
  };
  const messages = [question, answer];
  return createElement(
    TooltipProvider,
    null,
    createElement(MessageGroup, { messages, conversationId: "bench", workspacePath: null, outputsRev: 0 }),
  );
}

/**
 * Kept outside the drawing function, so each render gets the same array.
 */
const plugins = [remarkGfm, remarkBreaks];

// Both functions draw into the same root, so changing from one to the other replaces the whole
// tree. `render` only schedules the work: the page may not have changed yet when they return.
Object.assign(globalThis, {
  drawProduct: (text: string, isStreaming: boolean) => root.render(turn(text, isStreaming)),
  drawPlain: (text: string) => root.render(createElement(Markdown, { remarkPlugins: plugins }, text)),
});
