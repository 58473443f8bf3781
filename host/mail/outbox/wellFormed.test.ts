import { expect, test } from "vitest";
import type { MailSendInput } from "../../../shared/mail.ts";
import { refusePlaceholders, wellFormed } from "./wellFormed.ts";

const mail = (changes: Partial<MailSendInput>): MailSendInput => ({ to: [], subject: "Offer", ...changes });

test.each<[string, Partial<MailSendInput>]>([
  ["[Customer Name]", { text: "Dear [Customer Name],\nour offer" }],
  ["[Your Company Name]", { html: "<p>Regards<br>[Your Company Name]</p>" }],
  ["{{first_name}}", { text: "Hi {{first_name}}" }],
  ["[insert price]", { text: "Only [insert price] a piece" }],
  ["<Your Name>", { text: "Regards,\n<Your Name>" }],
  ["【客户名称】", { text: "尊敬的【客户名称】：您好" }],
  ["[company]", { subject: "Lamps for [company]", text: "Hi" }],
])("a mail with %s in it is refused", (text, changes) => {
  expect(() => refusePlaceholders(mail(changes))).toThrow(text);
});

test.each([
  "【公司名称】宁波宏达灯具\n【联系人】李伟\n【地址】宁波",
  "Model [A-12], [in stock], see [Price list](https://lamps.example/list)",
  "<html><head><title>Offer</title></head><body><address>Ningbo</address></body></html>",
])("%j has no placeholder", (text) => refusePlaceholders(mail({ text })));

test("Markdown and HTML in the place of the text, and text in the place of the HTML, arrive as what they mean", async () => {
  const table =
    "Dear Anna,\n\n**Prices**\n\n| Model | USD |\n|---|---|\n| M8 | 0.12 |\n\nSee [our site](https://a.example).";
  expect(await wellFormed(mail({ text: table }))).toMatchObject({
    html: expect.stringMatching(/<strong>Prices<\/strong>.*<td>M8<\/td>.*<a href="https:\/\/a.example">/s),
    text: expect.stringMatching(
      /^Dear Anna,\s+Prices\s+Model\s+USD\s+M8\s+0.12\s+See our site \[https:\/\/a.example\]\.$/,
    ),
  });
  expect(await wellFormed(mail({ text: "<p>Dear Anna,</p><p>thanks</p>" }))).toMatchObject({
    html: "<p>Dear Anna,</p><p>thanks</p>",
    text: expect.stringMatching(/^Dear Anna,\s+thanks$/),
  });
  const plain = "Name: ______\n- 5 * 3 < 20\n#1 in lamps";
  for (const part of ["text", "html"])
    expect(await wellFormed(mail({ [part]: plain }))).toMatchObject({ text: plain, html: undefined });
});
