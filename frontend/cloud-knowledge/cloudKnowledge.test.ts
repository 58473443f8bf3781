/*
 * Checks the text helpers behind the import, which cut text into chunks and turn the bytes of a
 * page into plain text, and the formatting of expiry dates and storage sizes. The chunk cases
 * compare the lengths and also the joined text, so a cut at the wrong place and a lost character
 * both fail.
 */
import { expect, test } from "vitest";
import { setLanguage } from "../shell/i18n/language.ts";
import { formatExpireTime, formatStorageMB } from "./formats.ts";
import { chunkTexts } from "./import/chunkTexts.ts";
import { decodePage, stripHtml } from "./import/pageText.ts";

const a = (length: number) => "a".repeat(length);
/**
 * Positions count from zero: a mark at 449 ends a sentence of 450 characters.
 */
const marked = (length: number, ...marks: number[]) =>
  [...a(length)].map((letter, at) => (marks.includes(at) ? "。" : letter)).join("");

// The ideal cut is at 480. Marks at 429 and 529 allow cuts at 430 and 530, both 50 away, and the
// earlier one wins. The emoji takes two UTF-16 units, so a cut at 480 would split the first one.
test.each([
  ["a text that is hardly longer than a chunk stays whole", a(530), [530]],
  ["without sentences the cuts stand at their ideal places", a(1000), [480, 480, 40]],
  ["a short end joins the chunk before it", a(970), [480, 490]],
  ["a cut moves to the nearest end of a sentence", marked(1000, 449), [450, 480, 70]],
  ["of two as near as each other, to the earlier", marked(1000, 429, 529), [430, 480, 90]],
  ["not between two marks", marked(1000, 478, 479, 480), [481, 480, 39]],
  ["not through a character", `${a(479)}${"💡".repeat(200)}`, [479, 400]],
])("%s", (_, text, lengths) => {
  const chunks = chunkTexts([text]);
  expect(chunks.map((chunk) => chunk.length)).toEqual(lengths);
  expect(chunks.join("")).toBe(text);
});

test("no word is cut in two", () => {
  const words = Array.from({ length: 300 }, (_, number) => `invoice${number}`).join(" ");
  expect(chunkTexts([words]).join(" ")).toBe(words);
});

test("the text of a page has neither its scripts nor its marks", () => {
  // `&amp;lt;` has to be decoded once, to `&lt;`; a second pass would give `<`.
  const page = `<style>p { color: red }</style><SCRIPT type="x">if (1 < 2) alert()</SCRIPT ><p>A &amp;lt; B&nbsp;&#x27;</p>`;
  expect(stripHtml(page)).toBe("A &lt; B '");
  expect(stripHtml("<b>5</b> < 6")).toBe("5 < 6");
});

test("a hostile page is read in no time", () => {
  // The processor's time, not the clock's: work that grew with the square of the length took minutes.
  const started = process.cpuUsage();
  for (const piece of ["<script>", "<style", "<"]) stripHtml(piece.repeat(50_000));
  // `cpuUsage` counts microseconds, so the limit is five seconds for all three pages.
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(5_000);
});

test.each([
  ["UTF-8, whatever its head says", "<meta charset=gbk>价", [0xe4, 0xbb, 0xb7], "价"],
  ["GBK, though nothing says so", "<p>", [0xbc, 0xdb], "价"],
  ["what its head names", '<meta http-equiv=x content="text/html; charset=ISO-8859-1">', [0xfc], "ü"],
  ["GBK, where its head names nothing that exists", "<meta charset=chinese-x>", [0xbc, 0xdb], "价"],
])("a page is read in %s", (_, head, bytes, text) => {
  // The heads are plain ASCII, whose bytes are the same in each of these encodings.
  const page = Uint8Array.from([...new TextEncoder().encode(head), ...bytes]);
  expect(decodePage(page)).toBe(head + text);
});

test("an expiry is near for thirty days, and not once it has passed", () => {
  setLanguage("zh-CN");
  const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString();
  const isSoon = (days: number) => formatExpireTime(inDays(days)).isSoon;
  expect([-1, 1, 29.5, 31].map(isSoon)).toEqual([false, true, true, false]);
  expect(["", "2025-03-01 00:00:00", "下月底"].map((raw) => formatExpireTime(raw).text)).toEqual([
    "长期",
    "2025-03-01",
    "下月底",
  ]);
  expect([0.5, 1023.96, 2048].map(formatStorageMB)).toEqual(["512 KB", "1024.0 MB", "2.0 GB"]);
});
