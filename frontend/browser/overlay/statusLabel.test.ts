/*
 * Checks that an assistant message is reduced to one line of plain text, whether its content is a
 * Markdown string, a list of parts or empty with a timeline.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { latestMessageLine } from "./statusLabel.ts";

// In the last case the thinking entry comes after the commentary and is still passed over.
test.each([
  [{ content: "## 报价 **已更新**\n\n见 [清单](https://a.test/x) ![图](a.png)" }, "报价 已更新 见 清单 图"],
  [
    { content: "报价：\n\n| 货号 | 数量 |\n|---|--:|\n| **P-1** | 500 |\n| | 共 |" },
    "报价： 货号 · 数量 P-1 · 500 共",
  ],
  [{ content: "运行 `npm test`\n```sh\nrm -r x\n```\n即可" }, "运行 npm test 即可"],
  [{ content: [{ type: "text", text: "一" }, { type: "image" }, { type: "text", text: "二" }] }, "一 二"],
  [
    {
      content: "",
      timeline: [
        { type: "commentary", content: "先查\n运价" },
        { type: "thinking", content: "嗯" },
      ],
    },
    "先查 运价",
  ],
])("%j reads %j", (fields, line) => {
  expect(latestMessageLine([{ role: "assistant", ...fields } as ChatMessage])).toBe(line);
});
