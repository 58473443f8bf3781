// Draws a long conversation in the program's chat or on a plain page. `bench/chat.bench.ts` compares the two.
/// <reference path="../../frontend/styles.d.ts" />
import "../../frontend/styles/main.css";
import { createElement, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import Markdown from "react-markdown";
import remarkBreaks from "remark-breaks";
import remarkGfm from "remark-gfm";
import { ChatView } from "../../frontend/chat/ChatView.tsx";
import { useChatStore } from "../../frontend/conversations/chat/chatStore.ts";
import { TooltipProvider } from "../../frontend/shell/ui/Tooltip.tsx";
import type { ChatMessage, ConversationIndexEntry } from "../../shared/conversation.ts";

const ID = "bench";
const plugins = [remarkGfm, remarkBreaks];
const root = createRoot(document.getElementById("root") as HTMLElement);

const answer = (turn: number) => `## Offer ${turn}

The buyers pay **T/T 30 % in advance** and prefer small orders, which makes a first contact by mail worth the effort.

| Company | Product | Volume |
|---|---|---|
| Hoa Binh | 手动工具 | USD 820,000 |
| Sai Gon | 紧固件 | USD 460,000 |

1. Send the price list
2. 三天后电话跟进
`;

function messagesOf(turns: number): ChatMessage[] {
  return Array.from({ length: turns }, (_, turn): ChatMessage[] => [
    { id: `q${turn}`, role: "user", content: `Question ${turn}`, timestamp: turn, loopId: `${turn}` },
    { id: `a${turn}`, role: "assistant", content: answer(turn), timestamp: turn, loopId: `${turn}` },
  ]).flat();
}

/** Milliseconds until the view is painted. */
async function timeToPaint(view: ReactNode): Promise<number> {
  flushSync(() => root.render(null));
  await afterPaint();
  const start = performance.now();
  flushSync(() => root.render(view));
  await afterPaint();
  return performance.now() - start;
}

function afterPaint(): Promise<void> {
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

function openChat(turns: number): Promise<number> {
  const entry: ConversationIndexEntry = {
    id: ID,
    title: "Bench",
    createdAt: 0,
    updatedAt: 0,
    messageCount: 0,
    workspacePath: null,
  };
  useChatStore.setState({
    activeConversationId: ID,
    conversationIndex: new Map([[ID, entry]]),
    conversations: { [ID]: { ...entry, messages: messagesOf(turns), status: "idle" } },
  });
  const frame = createElement(
    "main",
    { style: { display: "flex", height: "100vh" } },
    createElement(ChatView),
  );
  return timeToPaint(createElement(TooltipProvider, null, frame));
}

function openPlain(turns: number): Promise<number> {
  const rows = messagesOf(turns).map(({ id, content }) =>
    createElement(
      "article",
      { key: id },
      createElement(Markdown, { remarkPlugins: plugins }, content as string),
    ),
  );
  return timeToPaint(createElement("main", { style: { height: "100vh", overflow: "auto" } }, rows));
}

let streaming: ReturnType<typeof setInterval> | undefined;

/** Streams an answer into the chat at the speed of a fast model. */
function stream(): void {
  clearInterval(streaming);
  const { beginRun, appendTimelineText } = useChatStore.getState();
  const shared = { timestamp: Date.now(), loopId: "streamed" };
  beginRun(
    ID,
    { id: "question", role: "user", content: "Go on", ...shared },
    { id: "answer", role: "assistant", content: "", isStreaming: true, ...shared },
  );
  const text = Array.from({ length: 200 }, (_, turn) => answer(turn)).join("\n");
  let end = 0;
  streaming = setInterval(() => {
    appendTimelineText(ID, "answer", text.slice(end, end + 40), "text");
    end += 40;
  }, 10);
}

/** Milliseconds from each key press until its effect was painted. The browser leaves out those below 16 ms. */
const paintTimes: number[] = [];
new PerformanceObserver((list) => {
  for (const { name, duration } of list.getEntries()) if (name === "keydown") paintTimes.push(duration);
}).observe({ type: "event", durationThreshold: 16 } as PerformanceObserverInit);

/** Scrolls up until the list has drawn all turns, as it has for a reader who has gone back to the first. */
async function drawAllTurns(): Promise<void> {
  const list = document.querySelector(".message-list") as HTMLElement;
  while (!list.querySelector("[data-chat-anchor-key=q0]")) {
    list.scrollTop = 0;
    await afterPaint();
  }
}

/** Scrolls through the list by about a turn and a half in each frame, and returns how long each frame took. */
async function scrollFrames(frames: number): Promise<number[]> {
  const list = document.querySelector(".message-list") as HTMLElement;
  const times: number[] = [];
  for (let frame = 0; frame < frames; frame++) {
    const start = performance.now();
    list.scrollTop = frame * 600;
    await afterPaint();
    times.push(performance.now() - start);
  }
  return times;
}

Object.assign(globalThis, { drawAllTurns, scrollFrames, openChat, openPlain, stream, paintTimes });
