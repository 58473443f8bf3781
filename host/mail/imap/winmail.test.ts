import type { Attachment } from "mailparser";
import { expect, test } from "vitest";
import { winmail } from "../../../e2e/support/mail/winmail.ts";
import { unpacked } from "./winmail.ts";

const attachmentOf = (content: Buffer) => ({ filename: "winmail.dat", content }) as Attachment;

test("of a winmail.dat that is cut off anywhere, no file is given in part", () => {
  const order = Buffer.from("order");
  const sound = winmail([{ name: "订单.xls", content: order }]);
  expect(unpacked(attachmentOf(sound))).toMatchObject([{ filename: "订单.xls", content: order }]);
  for (let length = 0; length < sound.length; length++) {
    const cut = attachmentOf(sound.subarray(0, length));
    const [{ content } = cut] = unpacked(cut);
    expect([cut.content, order]).toContainEqual(content);
  }
});

test("one that would flood the host with files stays packed", () => {
  const flood = attachmentOf(winmail(Array(10_000).fill({ name: "a.txt", content: Buffer.alloc(0) })));
  expect(unpacked(flood)).toEqual([flood]);
});
