/*
 * Tests the chat store through its actions, with `fetch` replaced by a host that each test can
 * choose. Before each test the store returns to its initial state and the host is unreachable.
 * Many tests start a run, which puts the question `q` and the streaming answer `a` into a new
 * conversation, then change it and read the state back. The others cover histories that are
 * loaded, titles, deletion and the notice about failed saving.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import type { ChatAssistantMessage, ChatMessage, ChatUserMessage } from "../../../shared/conversation.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { sanitizeLoadedMessages } from "../messages/loadedMessages.ts";
import { useWorkspaceStore } from "../workspace/workspaceStore.ts";
import { getConversationMessagesForModel, useChatStore } from "./chatStore.ts";

// The store works the same while no host can be reached.
const noHost = () => Promise.reject(new TypeError("Failed to fetch"));
let callHost: () => Promise<Response>;
// The arrow function looks `callHost` up at each request, so a test can change the host's
// behaviour halfway by assigning to it.
vi.stubGlobal("fetch", () => callHost());

/**
 * Fetches the state anew at each call. Changes replace the state object, so one kept in a variable
 * would go on showing the old values.
 */
const store = () => useChatStore.getState();
const question = (id: string, content = "hello"): ChatUserMessage => ({
  id,
  role: "user",
  content,
  timestamp: 1,
  loopId: id,
});
const placeholder = (id: string): ChatAssistantMessage => ({
  id,
  role: "assistant",
  content: "",
  timestamp: 1,
  isStreaming: true,
  toolCalls: [],
  timeline: [],
});

beforeEach(() => {
  callHost = noHost;
  // `true` replaces the whole state instead of merging into it. Only the chat store is reset here,
  // not the toasts or the workspace.
  useChatStore.setState(useChatStore.getInitialState(), true);
});

function startRun(): string {
  const id = store().createConversation();
  store().beginRun(id, question("q"), placeholder("a"));
  return id;
}

/**
 * The cast holds only while the assistant's message is the last one, as it is after `startRun`.
 */
const answerOf = (id: string) => store().conversations[id]?.messages.at(-1) as ChatAssistantMessage;
/**
 * Shortens each part for comparison: one with content becomes type, content and status, while a
 * tool part is reduced to its type.
 */
const timelineOf = (id: string) =>
  answerOf(id).timeline?.map((part) =>
    "content" in part ? [part.type, part.content, part.status] : part.type,
  );

describe("a running answer", () => {
  test("keeps text, reasoning and tool calls in the order in which they arrived", () => {
    const id = startRun();
    // Neighbouring pieces of the same type join into one part, so "Let me " and "see." become "Let
    // me see.". A change of type or a tool call ends the part, and later text opens a new one.
    store().appendTimelineText(id, "a", "Let me ", "thinking");
    store().appendTimelineText(id, "a", "see.", "thinking");
    store().appendTimelineText(id, "a", "I look ");
    store().appendTimelineText(id, "a", "it up.");
    store().addTimelinePart(id, "a", { id: "p", type: "tool", stepId: "t", toolCallId: "t" });
    store().appendTimelineText(id, "a", "Found.");
    store().finalizeTimelineText(id, "a");
    store().finishStreaming(id, "a");
    expect(timelineOf(id)).toEqual([
      ["thinking", "Let me see.", "completed"],
      ["text", "I look it up.", "completed"],
      "tool",
      ["text", "Found.", "final"],
    ]);
    expect(answerOf(id)).toMatchObject({ content: "Found.", isStreaming: false });
    expect(store()).toMatchObject({ agentStatus: "idle", conversations: { [id]: { status: "completed" } } });
  });

  test("changes no other message", () => {
    const id = startRun();
    const [before] = store().conversations[id]?.messages ?? [];
    store().appendTimelineText(id, "a", "text");
    // Streamed text may still be waiting in the buffer. Without this flush the comparison could
    // pass merely because nothing had changed yet.
    store().flushTokenBuffer();
    // `toBe` compares identity: a copy with equal content would fail, since views of the question
    // would then have to render again.
    expect(store().conversations[id]?.messages[0]).toBe(before);
  });

  test("that the user stops keeps what it has said, also after a restart", () => {
    const id = startRun();
    store().upsertToolCall(id, "a", {
      id: "t",
      name: "subagent",
      input: {},
      isExecuting: true,
      subagentRuns: [{ key: "k", agent: "writer", status: "delegated" }],
    });
    // Nothing flushes this text, so `cancelStreaming` itself has to bring in whatever is still
    // waiting before it closes the answer.
    store().appendTimelineText(id, "a", "Half an answ");
    // The signal is taken before the stop. Stopping a run forgets its controller, and asking
    // afterwards would create a new one whose signal is not aborted.
    const { signal } = store().getAbortController(id);
    store().cancelStreaming(id);
    expect(signal.aborted).toBe(true);
    expect(answerOf(id)).toMatchObject({
      content: "Half an answ",
      termination: { reason: "user_stop" },
      toolCalls: [
        { isExecuting: false, isError: true, result: "[Canceled]", subagentRuns: [{ status: "stopped" }] },
      ],
    });
    // Loading must leave a stopped answer exactly as it is, with its reason and its canceled tool
    // call.
    expect(sanitizeLoadedMessages([answerOf(id)])).toEqual([answerOf(id)]);
  });

  test("takes a card that asks for a mail password only from the tool that makes it", () => {
    const id = startRun();
    // Both tools return this same result, so only the tool's name can decide whether the card is
    // accepted.
    const result = JSON.stringify({ notice_card: { type: "email-account-setup", id: "1" } });
    for (const name of ["web_fetch", "email_account_prepare"]) {
      store().upsertToolCall(id, "a", { id: name, name, input: {}, isExecuting: true });
      store().updateToolCall(id, "a", name, { result });
    }
    expect(answerOf(id).toolCalls?.map((call) => call.noticeCard?.id)).toEqual([undefined, "1"]);
  });
});

test("a run may begin in a conversation that is only listed: its history is still to be read", () => {
  const id = store().createConversation();
  // Merges without `true`, so `conversationIndex` keeps its entry: the conversation is still
  // listed but no longer loaded.
  useChatStore.setState({ conversations: {}, historyWindows: {} });
  store().beginRun(id, question("q"), placeholder("a"));
  expect(store().conversations[id]).toMatchObject({
    status: "running",
    messages: [{ id: "q" }, { id: "a" }],
  });
  // With these two values the messages `q` and `a` cannot be mistaken for the whole history, and
  // older ones can still be read.
  expect(store().historyWindows[id]).toMatchObject({ hasMore: true, beforeOffset: null });
});

test("a history that cannot be read is never taken for an empty or a complete one", async () => {
  const id = store().createConversation();
  useChatStore.setState({ conversations: {}, historyWindows: {} });
  // The failed read does not reject here but is recorded in the history window.
  await store().loadConversation(id);
  expect(store().historyWindows[id]).toMatchObject({ failed: true, hasMore: true, loading: false });
  // For the model the same failure does reject, so that a run cannot go on with part of the
  // conversation as if it were all.
  await expect(getConversationMessagesForModel(id)).rejects.toThrow("Failed to fetch");
});

test("what a crash left running loads as cut off, and an answer that says nothing is dropped, unless it was stopped", () => {
  const stopped = { reason: "user_stop", source: "user", at: 1 } as const;
  // The first two answers are equally empty, and only the second has a termination to keep it. The
  // third has no text either, but its tool calls and steps count as something said.
  const stored: ChatMessage[] = [
    { ...placeholder("empty"), isStreaming: false },
    { ...placeholder("stopped"), isStreaming: false, termination: stopped },
    {
      ...placeholder("cut off"),
      isStreaming: false,
      toolCalls: [
        { id: "1", name: "a", input: {}, isExecuting: true },
        { id: "2", name: "b", input: {}, isExecuting: true, result: "partial" },
      ],
      executionSteps: [
        {
          id: "s",
          type: "tool",
          status: "running",
          childSteps: [{ id: "c", type: "tool", status: "error" }],
        },
      ],
    },
  ];
  // `toMatchObject` also compares the length of an array, which proves that "empty" is gone.
  // "[Canceled]" fills in only a missing result, so "partial" stays, and a step that had already
  // failed keeps its status.
  expect(sanitizeLoadedMessages(stored)).toMatchObject([
    { id: "stopped", termination: stopped },
    {
      id: "cut off",
      termination: { reason: "unknown" },
      toolCalls: [
        { isExecuting: false, result: "[Canceled]" },
        { isExecuting: false, result: "partial" },
      ],
      executionSteps: [{ status: "completed", childSteps: [{ status: "error" }] }],
    },
  ]);
});

describe("titles", () => {
  // The second case has 31 characters and is cut to 30 plus "...". The marks for attachments are
  // left out of a title. A message with nothing else yields none, so the default title stays and
  // the next message, "another", names the conversation.
  test.each([
    ["a short question", "a short question"],
    [
      "一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十一",
      "一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十...",
    ],
    ["[Attachment: `/tmp/a.pdf`] Read this", "Read this"],
    ["[附件图片: `/tmp/a.png`]", undefined],
  ])("the first message %j names the conversation %j", (content, title) => {
    const id = store().createConversation();
    store().addMessage(id, question("q", content));
    store().addMessage(id, question("r", "another"));
    const expected = title ?? "another";
    expect(store().conversationIndex.get(id)).toMatchObject({ title: expected, messageCount: 2 });
    expect(store().conversations[id]?.title).toBe(expected);
  });

  test("a generated title replaces the placeholder once, and never a name that the user gave", () => {
    const [named, free] = [startRun(), startRun()];
    store().renameConversation(named, "Mine");
    // Both titles go to both conversations. "Again" must not replace "Generated", because by then
    // the placeholder is gone.
    for (const title of ["Generated", "Again"]) {
      store().applyGeneratedTitle(named, title);
      store().applyGeneratedTitle(free, title);
    }
    expect([named, free].map((id) => store().conversationIndex.get(id)?.title)).toEqual([
      "Mine",
      "Generated",
    ]);
  });
});

test("after a delete the nearest that is left in the same group becomes active, with its workspace", () => {
  vi.useFakeTimers();
  const create = (folder: string, projectId?: string) => {
    // Moves the clock by a second before each conversation, so that no two have the same time and
    // the nearest one is unambiguous.
    vi.advanceTimersByTime(1000);
    return store().createConversation(folder, { projectId });
  };
  const older = create("/older", "p");
  create("/other");
  const neighbour = create("/neighbour", "p");
  const deleted = create("/deleted", "p");
  // "/other" is newer than "/older" but lies outside project `p`, and the neighbour is deleted in
  // the same call, so only `older` can follow.
  store().deleteConversations([neighbour, deleted]);
  expect(store().activeConversationId).toBe(older);
  expect(useWorkspaceStore.getState().currentPath).toBe("/older");
  store().deleteConversation(older);
  // The conversation in "/other" still exists, yet the choice does not cross into another group:
  // nothing is active, and the workspace is cleared too.
  expect(store().activeConversationId).toBeNull();
  expect(useWorkspaceStore.getState().currentPath).toBeNull();
  vi.useRealTimers();
});

test("the user is told while messages cannot be saved, and no longer than that", async () => {
  vi.useFakeTimers();
  const error = { code: "CONVERSATION_WRITE_ERROR", message: "no space left on device" };
  // The request itself succeeds and the refusal is in the body, unlike with `noHost`. The message
  // in the body is what the user has to see.
  callHost = async () => Response.json({ success: false, error });
  startRun();
  const notices = () => useToastStore.getState().toasts.map(({ message }) => message);
  // The async variant also lets promises settle between timers, which the saving and its answer
  // need.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(notices()).toContain(error.message);
  callHost = async () => Response.json({ success: true, data: {} });
  // No message is added after the host recovers, so the store has to try the save again by itself
  // and then withdraw the notice, all within these 40 seconds.
  await vi.advanceTimersByTimeAsync(40_000);
  expect(notices()).not.toContain(error.message);
  vi.useRealTimers();
});
