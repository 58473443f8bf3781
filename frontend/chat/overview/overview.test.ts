import { expect, test } from "vitest";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { MessageGroupProjector } from "../list/MessageGroupProjector.ts";
import { ConversationOverviewProjector, toOverviewPreview } from "./ConversationOverviewProjector.ts";
import { layoutOverviewMarkers } from "./markerLayout.ts";

const message = (role: "user" | "assistant", content: string, details: Partial<ChatMessage> = {}) =>
  ({ id: content, role, content, timestamp: 0, ...details }) as ChatMessage;

test("old messages and steered runs make one turn each, notices none; what has not changed keeps its identity", () => {
  const messages = [
    message("assistant", "Welcome"),
    message("user", "Old question"),
    message("assistant", "Old answer"),
    message("assistant", " "),
    message("assistant", "Interrupted", { isSystem: true }),
    ...(["user", "assistant", "user", "assistant"] as const).map((role, place) =>
      message(role, `Run ${place}`, { loopId: "run" }),
    ),
  ];
  const [groups, overview] = [new MessageGroupProjector(), new ConversationOverviewProjector()];
  const items = overview.project(groups.project(messages));
  expect(items).toEqual([
    { id: "Welcome", kind: "response", prompt: "", response: "Welcome" },
    { id: "Old question", kind: "prompt", prompt: "Old question", response: "Old answer" },
    { id: "Run 0", kind: "prompt", prompt: "Run 0", response: "Run 3" },
  ]);
  expect(groups.project([...messages])).toBe(groups.project(messages));
  expect(overview.project(groups.project([...messages]))).toBe(items);
  const grown = overview.project(
    groups.project([...messages, message("assistant", "More", { loopId: "run" })]),
  );
  expect(grown.map((item, place) => item === items[place])).toEqual([true, true, false]);
});

test.each([
  ["## **报价**\r\n\n- see  [the list](https://a.example) ![logo](a.png)", "报价\n• see the list"],
  ["a\n```js\nb\n```\n`c`\n```html\nd", "a\nc"],
  [
    "Prices:\r\n\r\n| Item | Qty |\r\n| :-- | - |\r\n| A \\| B<br>C | 500 |",
    "Prices:\nItem · Qty\nA | B C · 500",
  ],
  [`${"a".repeat(279)} b`, `${"a".repeat(279)}…`],
])("the preview of %j is %j", (markdown, preview) => {
  expect(toOverviewPreview(markdown)).toBe(preview);
});

test.each([3, 49, 50, 51, 1000])(
  "of %i turns, the markers keep their order and distance, the ends and the active one",
  (count) => {
    // Crowded at the top and at the end.
    const rows = Array.from({ length: count }, (_, place) => ({
      id: String(place),
      offset: place < count / 2 ? place : 99_000 + place,
    }));
    for (let active = 0; active < count; active++) {
      const { markers, markerHeight } = layoutOverviewMarkers(rows, active, 100_000, 400);
      const places = markers.map(({ id }) => Number(id));
      expect(places).toEqual([...new Set([0, ...places, active, count - 1])].sort((a, b) => a - b));
      const edges = [...markers.map(({ top }) => top * 400), 400];
      expect(Math.min(...edges.slice(1).map((edge, place) => edge - (edges[place] ?? 0)))).toBeGreaterThan(
        markerHeight - 0.1,
      );
    }
  },
);
