import { expect, test } from "vitest";
import { meansYes } from "./meansYes.ts";

test("what people write on a phone to agree is a yes, and nothing that may mean something else", () => {
  const yes = [
    "Yes.",
    "ok, send it",
    "Ok thanks!",
    "👍🏻",
    "可以了",
    "好的，谢谢",
    "好的，发吧",
    "嗯嗯",
    "账号对，可以",
    "都对的，发吧",
    "[OK]",
    "[语音] 可以。",
  ];
  const other = [
    "Yes, but 3.20",
    "ok?",
    "Thanks",
    "可以吗",
    "可以，改成3.2",
    "好了吗",
    "行了",
    "对了",
    "不可以",
    "账号不对",
    "地址对吗",
    "先别发",
    "",
  ];
  expect(yes.filter((words) => !meansYes(words))).toEqual([]);
  expect(other.filter(meansYes)).toEqual([]);
});
