import { getEventListeners } from "node:events";
import { afterEach, expect, test, vi } from "vitest";
import { RuntimeToolBroker } from "./FrontendRequestBroker.ts";

afterEach(() => void vi.useRealTimers());

test.each([
  [
    "no page answers",
    () => vi.advanceTimersByTime(330_000),
    "前端运行时响应超时，请确认 TavoAgent 前端仍在运行",
  ],
  ["the run is stopped", (stop: AbortController) => stop.abort(), "操作已取消"],
])("when %s, the request ends with its own text and takes no answer", async (_, happen, text) => {
  vi.useFakeTimers();
  const broker = new RuntimeToolBroker();
  const stop = new AbortController();
  let requestId = "";
  const answer = broker.request(
    { kind: "mcp_server", action: "list" },
    { conversationId: "c", messageId: "m", loopId: "l" },
    (event) => {
      if (event.type === "runtime_tool_request") requestId = event.bridgeRequest.requestId;
    },
    stop.signal,
  );
  happen(stop);
  await expect(answer).rejects.toThrow(text);
  expect(requestId).toMatch(/^runtime-tool-/);
  expect(broker.resolve(requestId, { success: true, message: "" })).toBe(false);
  expect([vi.getTimerCount(), getEventListeners(stop.signal, "abort").length]).toEqual([0, 0]);
});
