import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { utils, write } from "@e965/xlsx";
import { TextReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js";
import iconv from "iconv-lite";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cellsOf, readWorkbook } from "../../shared/workbook/readWorkbook.ts";
import { entryKind } from "../files/entryKind.ts";
import { ToolRunner } from "../loop/ToolRunner.ts";
import type { Message } from "../models/types.ts";
import { builtInTools } from "./builtInTools.ts";
import { inTurn } from "./inTurn.ts";
import { runCommand } from "./runCommand.ts";
import { shownOutput } from "./shownOutput.ts";

let folder: string;
let history: Message[];

beforeEach(async () => {
  history = [];
  folder = await mkdtemp(join(tmpdir(), "tools-"));
});

afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

/** The text of a call's result, as a model gets it. */
async function call(name: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<string> {
  const outputFolder = join(folder, "saved");
  const options = { cwd: folder, shell: "/bin/sh", seesImages: true, outputFolder, history: () => history };
  const runner = new ToolRunner({
    tools: builtInTools(options),
    judge: async () => undefined,
    emit: () => {},
  });
  const toolCall = { type: "toolCall" as const, id: "call/1", name, arguments: input };
  const result = await runner.run(toolCall, signal ?? new AbortController().signal);
  history.push(result);
  const text = result.content.map((part) => (part.type === "text" ? part.text : part.mimeType)).join("\n");
  return result.isError ? `ERROR ${text}` : text;
}

const file = (name: string) => join(folder, name);

const numbered = (count: number) =>
  Array.from({ length: count }, (_, index) => `line ${index + 1}`).join("\n");

/** What a script needs to read such a file. */
const inEncoding = (encoding: string) => `\n\n[Its encoding is ${encoding}]`;

test.each([
  { what: "a whole text", text: "a\nb\n", input: {}, expected: "a\nb" },
  { what: "a text that ends with an empty line", text: "a\n\n", input: {}, expected: "a\n" },
  { what: "a text of Windows", text: "a\r\nb\r\n", input: {}, expected: "a\nb" },
  {
    what: "a range",
    text: numbered(9),
    input: { offset: 3, limit: 2 },
    expected: "line 3\nline 4\n\n[Showing lines 3-4 of 9. Go on with offset 5]",
  },
  {
    what: "the first part of a long text",
    text: numbered(5_000),
    input: {},
    expected: expect.stringMatching(/line 2000\n\n\[Showing lines 1-2000 of 5000. Go on with offset 2001\]$/),
  },
  {
    what: "a very long line",
    text: `short\n${"x".repeat(90_000)}`,
    input: { offset: 2 },
    expected: expect.stringMatching(/^x{30000}\n\n\[Showing lines 2-2 of 2, and only the beginning/),
  },
  {
    what: "a text in the encoding of Chinese Windows",
    text: Buffer.from([0xb1, 0xa8, 0xbc, 0xdb]),
    input: {},
    expected: `报价${inEncoding("gb18030")}`,
  },
  {
    what: "a text in the encoding of Western Windows",
    text: Buffer.from("M\xfcller’s order: 3 \x80".replace("’", "\x92"), "latin1"),
    input: {},
    expected: `Müller’s order: 3 €${inEncoding("windows-1252")}`,
  },
  {
    what: "an English text from a Chinese Windows",
    text: iconv.encode("It’s 10–20 days, don’t wait", "gb18030"),
    input: {},
    expected: `It’s 10–20 days, don’t wait${inEncoding("gb18030")}`,
  },
  {
    what: "an English text from Word, full of apostrophes",
    text: iconv.encode(
      "Don’t say it’s late. We’re, I’ve, you’ll, he’d, I’m; O’Brien, D’Arcy, o’clock",
      "windows-1252",
    ),
    input: {},
    expected: `Don’t say it’s late. We’re, I’ve, you’ll, he’d, I’m; O’Brien, D’Arcy, o’clock${inEncoding("windows-1252")}`,
  },
  {
    what: "a Chinese list of which each letter could be a Korean one",
    text: iconv.encode("茶杯,电缆,饭盒,钢管,广告笔,果盘,机床,篮球,皮带", "gb18030"),
    input: {},
    expected: `茶杯,电缆,饭盒,钢管,广告笔,果盘,机床,篮球,皮带${inEncoding("gb18030")}`,
  },
  {
    what: "a text in big-endian UTF-16",
    text: Buffer.from("\uFEFF报价", "utf16le").swap16(),
    input: { offset: 0 },
    expected: `报价${inEncoding("utf-16")}`,
  },
  {
    what: "a picture, whatever its name",
    text: Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    input: {},
    expected: expect.stringContaining("image/png"),
  },
  {
    what: "no program",
    text: Buffer.from([0x7f, 0x45, 0, 1]),
    input: {},
    expected: expect.stringMatching(/^ERROR .* is no text/),
  },
])("read shows $what", async ({ text, input, expected }) => {
  await writeFile(file("some.file"), text);
  expect(await call("read", { file_path: "some.file", ...input })).toEqual(expected);
});

test.each([
  ["quote.pdf", "%PDF-1.4\n1 0 obj\n<< /Type /Catalog >>\nendobj\n", "pdf"],
  ["quote.DOCX", "PK\x03\x04\0\0", "docx"],
  ["quote.xls", "\xd0\xcf\x11\xe0\0", "xlsx"],
])("for %s, read names what reads it", async (name, content, skill) => {
  await writeFile(file(name), content, "latin1");
  expect(await call("read", { path: name })).toBe(
    `ERROR ${name} is no text. The skill "${skill}" reads such files`,
  );
});

test("write and edit keep links, permissions and line ends", async () => {
  await writeFile(file("real.sh"), "\uFEFFone\r\ntwo\r\nthree\r\n");
  await chmod(file("real.sh"), 0o775);
  await symlink(file("real.sh"), file("link.sh"));
  await call("read", { path: "link.sh" });
  await call("edit", { path: "link.sh", old_text: "one\ntwo", new_text: "1\n$&\n2" });
  expect(await readFile(file("real.sh"), "utf8")).toBe("\uFEFF1\r\n$&\r\n2\r\nthree\r\n");
  await call("write", { path: "link.sh", content: "new" });
  expect(await readFile(file("real.sh"), "utf8")).toBe("\uFEFFnew");
  expect((await stat(file("real.sh"))).mode & 0o777).toBe(0o775);
});

test.each(["gb18030", "utf16le", "utf16be"])(
  "write and edit keep a table in %s as it was",
  async (encoding) => {
    const encoded = (text: string) => iconv.encode(text, encoding, { addBOM: encoding !== "gb18030" });
    await writeFile(file("t.csv"), encoded("型号,价格\r\n椅子,41\r\n"));
    await call("read", { path: "t.csv" });
    await call("edit", { path: "t.csv", old_text: "格\n椅子", new_text: "格\n桌子 😀" });
    expect(await readFile(file("t.csv"))).toEqual(encoded("型号,价格\r\n桌子 😀,41\r\n"));
    await call("write", { path: "t.csv", content: "型号" });
    expect(await readFile(file("t.csv"))).toEqual(encoded("型号"));
  },
);

test("a Western table keeps its encoding, until it gets a text that this lacks", async () => {
  await writeFile(file("t.csv"), "Name;Preis\r\nM\xfcller;3\r\n", "latin1");
  const kept = await call("edit", { path: "t.csv", old_text: "3", new_text: "4 \u20ac" });
  expect(kept).toBe("Changed t.csv at line 2");
  expect(await readFile(file("t.csv"), "latin1")).toBe("Name;Preis\r\nM\xfcller;4 \x80\r\n");
  const changed = await call("edit", { path: "t.csv", old_text: "Preis", new_text: "价格" });
  expect(changed).toContain("Its encoding is utf-8 now, no longer windows-1252");
  expect(await readFile(file("t.csv"), "utf8")).toBe("\uFEFFName;价格\r\nMüller;4 €\r\n");
});

test.each([
  [
    "euc-kr",
    "품명,단가,비고\n볼 베어링,4100,재고 있음\n고무 패킹,300,납기 30일\n스테인리스 나사,20,최소 주문 1000개\n",
  ],
  ["shift_jis", "品名,単価,備考\nベアリング,410,㈱山田製作所\nゴムパッキン,30,納期30日\n"],
  ["big5", "品名,單價,備註\n滾珠軸承,41,現貨\n橡膠墊圈,3,交期30天\n不鏽鋼螺絲,2,最少訂購一千個\n"],
  [
    "windows-1251",
    "№;Наименование;Цена;Поставщик\n1;Подшипник шариковый;410;ООО «Ромашка»\nПрокладка резиновая;30;срок 30 дней\n",
  ],
])(
  "a customer's list in %s reads right, and keeps its encoding while it can be told",
  async (encoding, list) => {
    await writeFile(file("t.csv"), iconv.encode(list, encoding));
    expect(await call("read", { path: "t.csv" })).toBe(list.trimEnd() + inEncoding(encoding));
    await call("edit", { path: "t.csv", old_text: "41", new_text: "42" });
    expect(await readFile(file("t.csv"))).toEqual(iconv.encode(list.replace("41", "42"), encoding));
    const short = list.slice(0, 2);
    await call("write", { path: "t.csv", content: short });
    expect(await call("read", { path: "t.csv" })).toBe(short);
  },
);

test("what another conversation has written under the same name is read before it is written over", async () => {
  const write = { path: "offer.md", content: "For Lyon" };
  await writeFile(file("offer.md"), "For Hamburg");
  expect(await call("write", write)).toMatch(/^ERROR .* has not shown you all of its present text/);
  expect(await call("read", { path: "offer.md" })).toBe("For Hamburg");
  expect(await call("write", write)).toBe(`Wrote 8 characters to ${file("offer.md")}`);
});

test("of a text that was read in part, the rest is read before it is written over", async () => {
  const write = { path: "prices.txt", content: "line 1" };
  await writeFile(file("prices.txt"), numbered(9));
  await call("read", { path: "prices.txt", limit: 4 });
  expect(await call("write", write)).toMatch(/^ERROR .* has not shown you all/);
  await call("edit", { path: "prices.txt", old_text: "line 1", new_text: "line 0" });
  expect(await call("write", write)).toMatch(/^ERROR .* has not shown you all/);
  await call("read", { path: "prices.txt", limit: 4 });
  await call("read", { path: "prices.txt", offset: 5 });
  expect(await call("write", write)).toMatch(/^Wrote/);
});

const PRICES = `Article;EUR\n${numbered(60)}\n`;

test.each([
  ["Article;EUR\nChair;42\n…（其余内容保持不变）", false],
  ["Article;EUR\nChair;42\n... (rest of the list unchanged)", false],
  ["// ... existing rows ...\nChair;42", false],
  ["Article;EUR\nChair;42\n...", false],
  ["Article;EUR\nChair;42", true],
  ["其他条款保持不变。\n交期待定……", true],
  ["Chair;42 (other colours on request)", true],
])("a list is replaced by %j: %j", async (content, isWritten) => {
  await writeFile(file("prices.txt"), PRICES);
  await call("read", { path: "prices.txt" });
  const answer = await call("write", { path: "prices.txt", content });
  expect(answer).toMatch(isWritten ? /^Wrote/ : /^ERROR Not written: .* with "edit"$/);
  expect(await readFile(file("prices.txt"), "utf8")).toBe(isWritten ? content : PRICES);
});

test("who writes a text anew hears which lines are gone, also of its own work", async () => {
  await writeFile(file("terms.txt"), "30 % deposit\nFOB Ningbo\n45 days\n1 year warranty\n");
  await call("read", { path: "terms.txt" });
  const shorter = { path: "terms.txt", content: "40 % deposit\nFOB Ningbo\n" };
  expect(await call("write", shorter)).toMatch(/gone.*\n45 days\n1 year warranty\]$/);
  expect(await call("write", { path: "terms.txt", content: "50 % deposit\nFOB Ningbo\n" })).not.toContain(
    "gone",
  );
  await call("write", { path: "own.txt", content: "a\nb" });
  expect(await call("write", { path: "own.txt", content: "a" })).toContain("gone");
});

test.each([
  [
    "changes some and forgets one",
    "Anna, Oslo, 30 days; Carl, Oslo, 30 days; Dora, Bonn, 30 days",
    /^Bert.*\]$/,
  ],
  [
    "adds two and forgets one",
    "Anna, Oslo, 30 days; Bert, Bergen, 45 days; Dora, Bonn, 30 days; E; F",
    /^Carl.*\]$/,
  ],
  ["sorts and shortens them", "Dora, Bonn; Bert, Bergen; Anna, Oslo; Carl, Oslo", /^$/],
])("who writes a list anew and %s hears only what is gone", async (_, list, lost) => {
  const before = "Anna, Oslo, 30 days; Bert, Bergen, 45 days; Carl, Oslo, 45 days; Dora, Bonn, 30 days";
  const write = (text: string) => call("write", { path: "list.txt", content: text.replaceAll("; ", "\n") });
  await write(before);
  expect((await write(list)).split("stayed:\n")[1] ?? "").toMatch(lost);
});

test.each([
  ["offer.pdf", "pdf"],
  ["prices.XLSX", "xlsx"],
])("no text is written as %s", async (path, skill) => {
  expect(await call("write", { path, content: "Chair 42" })).toContain(`Use the skill "${skill}"`);
  expect(existsSync(file(path))).toBe(false);
});

test.each([
  // The first becomes a file of that name; without care, the other would take its place.
  { command: "for each in a b; do mv $each.txt offers; done", left: { "b.txt": "b", offers: "a" } },
  { command: "mv a.txt b.txt", left: { "a.txt": "a", "b.txt": "b" } },
  { command: "mv -f a.txt b.txt", left: { "b.txt": "a" } },
  { command: "mkdir new; mv -t new a.txt; mv b.txt c.txt", left: { "c.txt": "b" } },
])("$command leaves $left", async ({ command, left }) => {
  for (const name of ["a", "b"]) await writeFile(file(`${name}.txt`), name);
  const answer = await call("bash", { command });
  const names = (await readdir(folder, { withFileTypes: true })).filter((entry) => entry.isFile());
  const contents = names.map(async ({ name }) => [name, await readFile(file(name), "utf8")]);
  expect(Object.fromEntries(await Promise.all(contents))).toEqual(left);
  expect(answer).toMatch(Object.keys(left).length === 2 ? /^ERROR mv: .* was not moved/ : "(no output)");
});

test.each([
  'cp "$each"/list.txt all && rm "$each"/list.txt',
  'mv -f "$each"/list.txt all/',
  'cd "$each"; cp list.txt ../all && rm list.txt; cd ..',
])("lists of one name that are collected with %s don't take each other's place", async (step) => {
  for (const name of ["Arte", "My Lumo"]) {
    await mkdir(file(name));
    await writeFile(file(`${name}/list.txt`), name);
  }
  const command = `mkdir all; for each in Arte "My Lumo"; do ${step}; done`;
  const answer = await call("bash", { command });
  expect(await readFile(file("all/list.txt"), "utf8")).toBe("Arte");
  expect(await readFile(file("My Lumo/list.txt"), "utf8")).toBe("My Lumo");
  expect(answer).toContain("Give each its own name");
});

test("what a script moves onto another list of the same name is kept, and told", async () => {
  const names = ["Arte", "Lumo"];
  for (const name of [...names, "all"]) await mkdir(file(name));
  for (const name of names) await writeFile(file(`${name}/list.csv`), name);
  const move = (to: string) =>
    call("bash", {
      command: `python3 -c "import shutil
for name in ['Arte', 'Lumo']: shutil.move(f'{name}/list.csv', f'all/${to}list.csv')"`,
    });
  const [, copy = ""] = /What list\.csv held before is now in (.*?)\. If/.exec(await move("")) ?? [];
  expect(await readFile(copy, "utf8")).toBe("Arte");
  for (const name of names) await writeFile(file(`${name}/list.csv`), `${name} 2`);
  expect(await move("{name} ")).toBe("(no output)");
});

test.each([
  ["cp june.txt offers/june.txt", true],
  ["mkdir -p offers; cp june.txt offers", true],
  ["cd offers && echo new > june.txt", true],
  ["powershell -c 'Copy-Item june.txt offers -Force'", true],
  ["cmd //c copy /y june.txt offers", true],
  ["xcopy june.txt offers /Y", true],
  ["cp -n june.txt offers", false],
  ["cp offers/june.txt july.txt", false],
  ["echo new >> offers/june.txt", false],
  ["cat > list.html <<E\n<b>offers/june.txt</b>\nE", false],
])("%s would replace an offer that the chat has not seen: %j", async (command, isRefused) => {
  await mkdir(file("offers"));
  await writeFile(file("offers/june.txt"), "old");
  await writeFile(file("june.txt"), "new");
  for (const _ of ["first", "again"]) {
    const answer = await call("bash", { command });
    expect(/^ERROR Not run: .*june\.txt is there already/.test(answer)).toBe(isRefused);
    expect(await readFile(file("offers/june.txt"), "utf8")).toMatch(/^old/);
  }
  await call("read", { path: "offers/june.txt" });
  expect(await call("bash", { command })).not.toContain("Not run");
});

const MAKE = `printf "for Arte" > made; mv -f made Invoice.docx`;

test.each([
  [MAKE, "Invoice.docx"],
  ["mv Invoice.docx Arte.docx; printf '!' >> Arte.docx", "Invoice.docx"],
  ["mv Invoice.docx Arte.docx; cat Arte.docx", undefined],
  ["cp Invoice.docx Arte.docx; printf '!' >> Arte.docx", undefined],
  ["rm Invoice.docx", undefined],
])("the invoice of an earlier turn, after %s, is kept as %j", async (command, name) => {
  await call("bash", { command: "printf 'for Lumo' > Invoice.docx" });
  history.push({ role: "user", content: "The same for Arte", timestamp: 0 });
  const answer = await call("bash", { command });
  const [, kept = ""] = /held before is now in (.*?)\. If/.exec(answer) ?? [];
  expect(kept ? basename(kept) : undefined).toBe(name);
  if (name) expect(await readFile(kept, "utf8")).toBe("for Lumo");
  const saved = await readdir(file("saved"));
  expect(saved).toHaveLength(name ? 1 : 0);
  if (!name) return;
  expect(await call("bash", { command: MAKE }), "its own work").toBe("(no output)");
  await writeFile(file(name), "by another chat");
  const script = { command: `printf "for Arte" | tee Invoice.docx` };
  expect(await call("bash", script)).toContain("held before is now in");
});

test.each(["cd 'new offers'", "cd ./'new offers'", "cd new\\ offers", "cd new*"])(
  "what a script writes over after %s is kept",
  async (enter) => {
    await mkdir(file("new offers"));
    await writeFile(file("new offers/List.xlsx"), "of another chat");
    const command = `${enter}; printf mine | tee List.xlsx`;
    expect(await call("bash", { command })).toContain("held before is now in");
  },
);

test("of a list that is corrected every day, the first state and the latest ones are kept", async () => {
  for (let day = 0; day <= 8; day++) {
    history.push({ role: "user", content: "Correct it", timestamp: 0 });
    await call("bash", { command: `printf ${day} | tee List.xlsx` });
  }
  const copies = (await readdir(file("saved"))).map((copy) =>
    readFile(file(`saved/${copy}/List.xlsx`), "utf8"),
  );
  const days = (await Promise.all(copies)).map(Number).sort((a, b) => a - b);
  expect(days).toEqual([0, 2, 3, 4, 5, 6, 7]);
});

async function officeFile(parts: Record<string, string>): Promise<Uint8Array> {
  const zip = new ZipWriter(new Uint8ArrayWriter());
  for (const [name, text] of Object.entries(parts)) await zip.add(name, new TextReader(text));
  return zip.close();
}

/** Each with its number, type and target. */
const links = (...all: [type: string, target: string][]) =>
  `<Relationships>${all.map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="x/${type}" Target="${target}"/>`).join("")}</Relationships>`;

/** An office document with so many pictures, of which its text shows some. */
function documentWith(held: number, shown = held): Promise<Uint8Array> {
  const ids = Array.from({ length: held }, (_, index) => `rId${index + 1}`);
  const text = ids.slice(0, shown).map((id) => `<a:blip r:embed="${id}"/>`);
  return officeFile({
    "word/document.xml": `<w:document>${text.join("")}</w:document>`,
    "word/_rels/document.xml.rels": links(...ids.map((id): [string, string] => ["image", `media/${id}.png`])),
  });
}

const letter = (...lines: string[]) =>
  officeFile({ "word/document.xml": lines.map((line) => `<w:p><w:t>${line}</w:t></w:p>`).join("") });

test("who makes an invoice of an old one hears what is still that one's", async () => {
  const invoice = (number: number, customer: string, total: string) => {
    const begin = [`No. ${number}  2026-12-11`, `${customer}, ruiz@lumo.example`, "Hafen 4", "Dear Ms. Ruiz"];
    return letter(...begin, `Total: ${total}`, "Kind regards");
  };
  await writeFile(file("Lumo.docx"), await invoice(118, "Ms. Ruiz", "7,120.00"));
  await writeFile(file("made"), await invoice(119, "Ms. Cole", "6,810.00"));
  const answer = await call("bash", { command: "head -c 2 Lumo.docx; mv made Arte.docx" });
  expect(answer).toMatch(
    /Arte\.docx still says this, as Lumo\.docx does.*:\n2026-12-11\nMs. Cole, ruiz@lumo.example\nHafen 4\nDear Ms. Ruiz\]$/,
  );
});

test.each([
  ["names", "cat Ruiz > Ruiz.docx; cat Cole > Cole.docx"],
  ["names in a loop", 'mkdir -p out; for name in Ruiz Cole; do cat $name > "out/$name.docx"; done'],
])("of the letters that a script %s the agent hears in which another one's name stands", async (_, write) => {
  const head = ["LUMO TRADING LTD", "Tel 8765 4321"];
  const sender = "Lumo Trading Co., Ltd.";
  const end = ["We look forward to your order.", "Mei Lin"];
  const [ruiz, cole] = [
    [
      "Ms. Ruiz",
      "2026-12-29",
      "Dear Ms. Ruiz",
      "We thank you for your visit. Mei has sent the cups.",
      ...end,
      sender,
    ],
    ["Mr. Cole", "Cole Ltd.", "2026-12-29", "Dear Ms. Ruiz", "It was good to see you.", ...end, sender],
  ];
  await writeFile(file("letterhead.docx"), await letter(...head));
  await writeFile(file("Ruiz"), await letter(...head, ...ruiz));
  await writeFile(file("Cole"), await letter(...head, ...cole));
  const command = `head -c 1 letterhead.docx; ${write}`;
  const left = /^P\n\n\[Cole\.docx still says this, as Ruiz\.docx does[^[]*:\nDear Ms. Ruiz\]$/;
  expect(await call("bash", { command })).toMatch(left);
  // Mended in one place only.
  await writeFile(file("Cole"), await letter(...head, ...cole, "Best regards"));
  expect(await call("bash", { command })).toMatch(left);
});

/** A workbook with these products, a picture beside each, and a total below. */
function priceList(products: string[], pictures: string[], counted: string): Promise<Uint8Array> {
  const rows = products.map((name) => `<c t="inlineStr"><is><t>${name}</t></is></c><c><v>1</v></c>`);
  rows.push(`<c t="inlineStr"><is><t>Total</t></is></c><c><f>SUM(${counted})</f></c>`);
  const anchors = pictures.map(
    (_, at) => `<oneCellAnchor><from><row>${at}</row></from><blip r:embed="rId${at + 1}"/></oneCellAnchor>`,
  );
  return officeFile({
    "_rels/.rels": links(["officeDocument", "xl/workbook.xml"]),
    "xl/workbook.xml": '<workbook><sheets><sheet name="Prices" r:id="rId1"/></sheets></workbook>',
    "xl/_rels/workbook.xml.rels": links(["worksheet", "sheet.xml"]),
    "xl/sheet.xml": `<worksheet><sheetData>${rows.map((cells) => `<row>${cells}</row>`).join("")}</sheetData></worksheet>`,
    "xl/_rels/sheet.xml.rels": links(["drawing", "drawing.xml"]),
    "xl/drawing.xml": `<wsDr>${anchors.join("")}</wsDr>`,
    "xl/_rels/drawing.xml.rels": links(...pictures.map((name): [string, string] => ["image", `${name}.png`])),
    ...Object.fromEntries(pictures.map((name) => [`xl/${name}.png`, name])),
  });
}

test.each([
  {
    what: "sorted with its pictures",
    made: ["Cup", "Bowl"],
    pictures: ["cup", "bowl"],
    counted: "B1:B2",
    left: [],
  },
  {
    what: "sorted, and its pictures not",
    made: ["Cup", "Bowl"],
    pictures: ["bowl", "cup"],
    counted: "B1:B2",
    left: ["Cup shows the picture of Bowl", "Bowl shows the picture of Cup"],
  },
  {
    what: "shorter, and the picture of a deleted product left",
    made: ["Cup"],
    pictures: ["bowl"],
    counted: "B1:B1",
    left: ["Cup shows the picture of Bowl"],
  },
  {
    what: "shorter, and that picture left below",
    made: ["Cup"],
    pictures: ["cup", "cup", "bowl"],
    counted: "B1:B1",
    left: ["Total shows the picture of Cup", "an empty row shows the picture of Bowl"],
  },
  {
    what: "longer, and its total not",
    made: ["Bowl", "Cup", "Jug"],
    pictures: ["bowl", "cup", "jug"],
    counted: "B1:B2",
    left: ["Total has moved and still counts =SUM(B1:B2)"],
  },
])("of a price list that a script has made $what the agent hears what is wrong", async (list) => {
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Cup"], ["bowl", "cup"], "B1:B2"));
  await writeFile(file("made"), await priceList(list.made, list.pictures, list.counted));
  const copy = await call("bash", { command: "head -c 1 list.xlsx; cat made | tee new.xlsx > /dev/null" });
  const answer = await call("bash", { command: "mv -f made list.xlsx" });
  for (const each of [copy, answer]) {
    const [, left] = /put the rest right .*?:\n(.*?)\]/s.exec(each) ?? [];
    expect(left?.split("\n") ?? []).toEqual(list.left);
  }
});

test("of an offer with wrong pictures the agent hears also when it has just changed the list that it is made of", async () => {
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Cup"], ["bowl", "cup"], "B1:B2"));
  await writeFile(file("made"), await priceList(["Bowl", "Cup", "Jug"], ["bowl", "cup", "jug"], "B1:B3"));
  await call("bash", { command: "cat made | tee list.xlsx > /dev/null" });
  await writeFile(file("made"), await priceList(["Jug"], ["bowl"], "B1:B1"));
  expect(
    await call("bash", { command: "head -c 1 list.xlsx; cat made | tee offer.xlsx > /dev/null" }),
  ).toMatch(/In offer\.xlsx, .*put the rest right .*\nJug shows the picture of Bowl\]/s);
});

test("who puts pictures right that its script has left behind is not told to take them back", async () => {
  const sorted = ["Cup", "Bowl"];
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Cup"], ["bowl", "cup"], "B1:B2"));
  await writeFile(file("made"), await priceList(sorted, ["bowl", "cup"], "B1:B2"));
  const command = "cat made | tee list.xlsx > /dev/null";
  expect(await call("bash", { command })).toContain("put the rest right");
  await writeFile(file("list.xlsx"), await priceList([...sorted, "Jug"], ["bowl", "cup"], "B1:B3"));
  await writeFile(file("made"), await priceList([...sorted, "Jug"], ["cup", "bowl"], "B1:B3"));
  const answer = await call("bash", { command });
  expect(answer).toContain("Somebody else has changed list.xlsx");
  expect(answer).not.toContain("put the rest right");
});

test("a picture that another chat has left in an empty row is told by its product", async () => {
  const pictures = ["bowl", "cup", "jug"];
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Cup", "Jug"], pictures, "B1:B3"));
  await call("bash", { command: "head -c 1 list.xlsx" });
  await writeFile(file("list.xlsx"), await priceList(["Bowl"], pictures, "B1:B1"));
  await writeFile(file("made"), await priceList(["Bowl"], pictures, "B1:B2"));
  expect(await call("bash", { command: "cat made | tee list.xlsx > /dev/null" })).toMatch(
    /put the rest right.*\nan empty row shows the picture of Jug\]/s,
  );
});

test("a picture that stands where the chat has seen it is right, whatever another one has left there since", async () => {
  const pictures = ["bowl", "cup", "jug"];
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Cup", "Jug"], pictures, "B1:B3"));
  await call("bash", { command: "head -c 1 list.xlsx" });
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Jug"], pictures, "B1:B2"));
  await writeFile(file("made"), await priceList(["Bowl", "Jug"], ["bowl", "jug"], "B1:B2"));
  const answer = await call("bash", { command: "cat made | tee list.xlsx > /dev/null" });
  expect(answer).toContain("Somebody else has changed list.xlsx");
  expect(answer).not.toContain("picture of");
});

test("amounts that a script leaves to Excel are there for phones, in the workbooks that it has written itself", async () => {
  const cells =
    '<f>2*4.5</f><v/>|<f>SUM(A1,1)</f><v>0</v>|<f>PMT(A1,5,6)</f><v>0</v>|<f>B1+C1</f><v>0</v>|<f>Old!A1</f>|<f>IFERROR(VLOOKUP("Cup",A1:B1,2,0),0)</f>';
  const row = cells.replace(/[^|]+/g, "<c>$&</c>").replaceAll("|", "");
  const script = await officeFile({
    "_rels/.rels": links(["officeDocument", "xl/workbook.xml"]),
    "xl/workbook.xml":
      '<workbook><sheets><sheet name="Offer" r:id="rId1"/></sheets><calcPr calcId="124519"/></workbook>',
    "xl/_rels/workbook.xml.rels": links(["worksheet", "sheet.xml"]),
    "xl/sheet.xml": `<worksheet><sheetData><row>${row}</row></sheetData></worksheet>`,
  });
  await writeFile(file("made"), script);
  await writeFile(file("old.xlsx"), script);
  await utimes(file("old.xlsx"), 1, 1);
  const answer = await call("bash", { command: "day=28; cat made > offer-$day.xlsx; ls" });
  expect(answer).toMatch(/come to:\nOffer!A1 = 9\nOffer!B1 = 10\nOffer!F1 = 0\]/);
  expect(answer).toMatch(/nothing or fail.*:\nOffer!E1 #REF! =Old!A1\nOffer!F1 "Cup" is not found =.*\]/);
  expect(answer).toMatch(/cells of offer-28\.xlsx show nothing or 0 .*:\nOffer!C1 =.*\nOffer!D1 =.*\]$/);
  expect(await readFile(file("old.xlsx"))).toEqual(Buffer.from(script));
  expect(await call("bash", { command: "cp old.xlsx copy.xlsx" })).toBe("(no output)");
  expect(await readFile(file("copy.xlsx"))).toEqual(Buffer.from(script));
  const offer = await readWorkbook(await readFile(file("offer-28.xlsx")));
  const values = offer.sheets.flatMap((sheet) => [...cellsOf(offer, sheet)].map(({ value }) => value));
  expect(values).toEqual([9, 10, 0, 0, undefined, 0]);
});

test.each([
  { what: "an invoice as it was", made: documentWith(2), left: undefined },
  { what: "an invoice without its stamp", made: documentWith(2, 1), left: "1 of its 2" },
  { what: "an invoice saved without pictures", made: documentWith(0), left: "0 of its 2" },
  {
    what: "one made of it without its stamp",
    name: "Arte.docx",
    made: documentWith(2, 1),
    left: "1 of its 2",
  },
  { what: "a letter that never had any", name: "Letter.docx", made: documentWith(0), left: undefined },
])("$what shows $left pictures", async ({ name = "Invoice.docx", made, left }) => {
  await writeFile(file("Invoice.docx"), await documentWith(2));
  await writeFile(file("made"), await made);
  const answer = await call("bash", { command: `mv -f made ${name}` });
  expect(/shows only (.*?) pictures/.exec(answer)?.[1]).toBe(left);
});

function workbook(created: string, ...rows: [name: string, ...cells: string[]][]): Promise<Uint8Array> {
  const cells = rows.map(([name, ...others]) => [`<c t="str"><v>${name}</v></c>`, ...others].join(""));
  return officeFile({
    "_rels/.rels": links(["officeDocument", "xl/workbook.xml"]),
    "docProps/core.xml": `<dcterms:created>${created}</dcterms:created>`,
    "xl/workbook.xml": '<workbook><sheets><sheet name="Orders" r:id="rId1"/></sheets></workbook>',
    "xl/_rels/workbook.xml.rels": links(["worksheet", "sheet.xml"]),
    "xl/sheet.xml": `<worksheet><sheetData>${cells.map((each) => `<row>${each}</row>`).join("")}</sheetData></worksheet>`,
  });
}

test("who saves a workbook anew hears which rows it has lost, and which have lost their formulas", async () => {
  const formula = "<c><f>2*4</f><v>8</v></c>";
  await writeFile(file("list.xlsx"), await workbook("May", ["Lumo", formula], ["FOB Ningbo"], ["45 days"]));
  await writeFile(file("made"), await workbook("June", ["Lumo", "<c><v>8</v></c>"], ["Arte", formula]));
  expect(await call("bash", { command: "mv -f made list.xlsx" })).toMatch(
    /Formulas .* fixed values.*:\nLumo\]\n\n\[Lines .*gone.*:\nFOB Ningbo\n45 days\]$/s,
  );
  await writeFile(file("made"), await workbook("June", ["Arte", "<c><v>8</v></c>"]));
  expect(await call("bash", { command: "cp made list-2027.xlsx && rm list.xlsx" })).toMatch(
    /Formulas in these rows of list-2027.xlsx .*:\nArte\]/,
  );
});

test("who puts only some formulas back hears of the others, and who puts none back hears of them once", async () => {
  const [formula, value] = ["<c><f>2*4</f><v>8</v></c>", "<c><v>8</v></c>"];
  const save = async (...cells: string[]) => {
    const [lumo = "", arte = "", total = ""] = cells;
    await writeFile(file("made"), await workbook("May", ["Lumo", lumo], ["Arte", arte], ["Total", total]));
    const answer = await call("bash", { command: "cat made | tee list.xlsx > /dev/null" });
    return /Formulas .*?:\n(.*?)\]/s.exec(answer)?.[1]?.split("\n");
  };
  await writeFile(
    file("list.xlsx"),
    await workbook("May", ["Lumo", formula], ["Arte", formula], ["Total", formula]),
  );
  expect(await save(value, value, value)).toEqual(["Lumo", "Arte", "Total"]);
  expect(await save("<c><v>9</v></c>", value, value)).toBeUndefined();
  expect(await save(formula, formula, value)).toEqual(["Total"]);
  expect(await save(formula, formula, formula)).toBeUndefined();
});

test("a list that the agent has put back is guarded like before", async () => {
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Cup"], ["bowl", "cup"], "B1:B2"));
  await writeFile(file("made"), await workbook("June", ["Bowl"], ["Total", "<c><v>8</v></c>"]));
  const save = () => call("bash", { command: "cat made | tee list.xlsx > /dev/null" });
  const lost = await save();
  const [, copy] = /held before is now in (.*?\.xlsx)/.exec(lost) ?? [];
  await call("bash", { command: `cp -f "${copy}" list.xlsx` });
  const withoutCopy = (text: string) => text.replace(/copy-\w+/g, "");
  expect(withoutCopy(await save())).toBe(withoutCopy(lost));
});

test("who puts back only the formulas of a list hears of its pictures and rows", async () => {
  await writeFile(file("list.xlsx"), await priceList(["Bowl", "Cup"], ["bowl", "cup"], "B1:B2"));
  const save = async (total: string) => {
    await writeFile(file("made"), await workbook("June", ["Bowl"], ["Total", total]));
    return call("bash", { command: "cat made | tee list.xlsx > /dev/null" });
  };
  const left = /shows only 0 of its 2 pictures.*Lines that are gone.*:\nCup\]/s;
  expect(await save("<c><v>8</v></c>")).toMatch(left);
  expect(await save("<c><f>2*4</f><v>8</v></c>")).toMatch(left);
  expect(await save("<c><f>2*5</f><v>10</v></c>")).not.toMatch(/pictures|gone/);
});

test("of a total whose column a script has moved away the agent hears, and of one that is to be filled in not", async () => {
  const totals = ["G", "C"].map((column) => `<c><f>SUM(${column}1:${column}1)</f></c>`);
  await writeFile(file("made"), await workbook("May", ["Lumo", "<c><v>8</v></c>"], ["Total", ...totals]));
  expect(await call("bash", { command: "cat made | tee list.xlsx > /dev/null" })).toMatch(
    /nothing or fail[^[]*:\nOrders!B2 counts only empty cells =SUM\(G1:G1\)\]$/,
  );
});

test.each([
  ["made of the last one", "Lumo.xlsx", "May", ["Your order 7714"]],
  ["begun anew", "Lumo.xlsx", "June", undefined],
  ["put back from a copy", "copies/Arte.xlsx", "May", undefined],
])("of an invoice %s the agent hears what is still that one's", async (_, source, created, left) => {
  const item: [string, ...string[]] = ["GL-101", "<c><v>12</v></c>", "<c><v>4</v></c>"];
  await mkdir(file("copies"));
  await writeFile(file(source), await workbook("May", ["Invoice 118"], ["Your order 7714"], item));
  await writeFile(file("made"), await workbook(created, ["Invoice 119"], ["Your order 7714"], item));
  const answer = await call("bash", { command: `head -c 2 ${source}; mv made Arte.xlsx` });
  expect(/still says this.*?:\n(.*)\]/s.exec(answer)?.[1]?.split("\n")).toEqual(left);
});

test("who makes a table with hidden costs hears of them once, and of what the user hides in his own never", async () => {
  const list = (price: number) => {
    const sheet = utils.aoa_to_sheet([
      ["Item", "Price", "Cost"],
      ["Lamp", price, 5],
    ]);
    sheet["!cols"] = [{}, {}, { hidden: true }];
    return write({ SheetNames: ["Offer"], Sheets: { Offer: sheet } }, { type: "buffer" });
  };
  for (const price of [8, 9]) await writeFile(file(`made-${price}`), list(price));
  await writeFile(file("own.xlsx"), list(7));
  expect(await call("bash", { command: "cat made-8 > offer.xlsx" })).toContain("Offer!C:C “Cost”");
  expect(await call("bash", { command: "cat made-9 > offer.xlsx" })).not.toContain("Cost");
  await call("bash", { command: "head -c 2 own.xlsx" });
  expect(await call("bash", { command: "cat made-9 > own.xlsx" })).not.toContain("Cost");
});

test("a working folder that the user has moved away does not come into being again", async () => {
  await rename(folder, `${folder} moved`);
  for (const result of [
    await call("write", { path: "offers/june.md", content: "41.50" }),
    await call("bash", { command: "echo 41.50 > june.md" }),
  ]) {
    expect(result).toMatch(/^ERROR The working folder is gone/);
  }
  await rename(`${folder} moved`, folder);
});

test("a new Chinese table opens in Excel", async () => {
  await call("write", { path: "new.csv", content: "型号" });
  expect(await readFile(file("new.csv"), "utf8")).toBe("\uFEFF型号");
});

test.each([
  { what: "a missing passage", text: "a b", expected: /^ERROR old_text does not stand/ },
  { what: "a passage that stands there twice", text: "x x", expected: /^ERROR old_text stands in f 2 times/ },
  {
    what: "a file in no usual encoding",
    text: Buffer.from([0x78, 0x81]),
    expected: /^ERROR .*not a text in UTF-8/,
  },
])("edit changes nothing for $what", async ({ text, expected }) => {
  await writeFile(file("f"), text);
  expect(await call("edit", { path: "f", old_text: "x", new_text: "y" })).toMatch(expected);
  expect(await readFile(file("f"))).toEqual(Buffer.from(text));
});

test("a list so large that it is worked on aside is read and changed like a small one", async () => {
  await writeFile(file("t.csv"), `${numbered(200_000)}\n`);
  const edit = { path: "t.csv", old_text: "line 199999\n", new_text: "报价\n" };
  expect(await call("edit", edit)).toBe("Changed t.csv at line 199999");
  expect(await call("edit", edit)).toMatch(/^ERROR old_text does not stand/);
  expect(await call("read", { path: "t.csv", offset: 199_999 })).toBe("报价\nline 200000");
});

test("what several conversations change in one file at the same moment is all there", async () => {
  const lines = numbered(20).split("\n");
  await writeFile(file("f"), `${lines.join("\n")}\n`);
  await symlink(file("f"), file("link"));
  const edits = lines.map((line, at) =>
    call("edit", { path: at % 2 ? "f" : "link", old_text: `${line}\n`, new_text: `${line}!\n` }),
  );
  expect((await Promise.all(edits)).filter((answer) => !answer.startsWith("Changed"))).toEqual([]);
  expect(await readFile(file("f"), "utf8")).toBe(lines.map((line) => `${line}!\n`).join(""));
});

test("what the commands of several conversations save in one document at the same moment is all there", async () => {
  await mkdir(file("offers"));
  await writeFile(file("offers/list.xlsx"), "");
  const names = ["a", "b", "c", "d", "e", "f"];
  const saves = names.map((name, at) => {
    const [folder, list] = at % 2 ? [".", "offers/list.xlsx"] : ["offers", "list.xlsx"];
    return call("bash", {
      command: `cd ${folder}; old=$(cat ${list}); ls; printf "$old"${name} | tee ${list}`,
    });
  });
  await Promise.all(saves);
  expect([...(await readFile(file("offers/list.xlsx"), "utf8"))].sort()).toEqual(names);
});

test.each(["cp new.xlsx list.xlsx", "mv -f new.xlsx list.xlsx"])(
  "%s does not take the place of a list that somebody has changed since",
  async (command) => {
    await writeFile(file("list.xlsx"), "41");
    await call("bash", { command: "sed s/41/42/ list.xlsx > new.xlsx" });
    await writeFile(file("list.xlsx"), "41, net");
    expect(await call("bash", { command })).toMatch(/^ERROR Not run: somebody else has changed .*list\.xlsx/);
    await call("bash", { command: "sed s/41/42/ list.xlsx | tee new.xlsx" });
    expect(await call("bash", { command })).not.toContain("Not run");
    expect(await readFile(file("list.xlsx"), "utf8")).toBe("42, net");
  },
);

test.each(["cp 'Price list.xlsx' Sales", "cp Price*.xlsx Sales/", "cp * Sales"])(
  "%s does not take back what others have changed since it was copied by a pattern",
  async (command) => {
    await mkdir(file("Sales"));
    await writeFile(file("Sales/Price list.xlsx"), "41");
    await writeFile(file("Sales/Prices of others.xlsx"), "7");
    await call("bash", { command: "cp Sales/Pr*list.xls? ." });
    expect(await call("bash", { command })).not.toContain("Not run");
    await writeFile(file("Sales/Price list.xlsx"), "39");
    expect(await call("bash", { command })).toMatch(/^ERROR Not run: somebody else has changed .*Price list/);
    expect(await readFile(file("Sales/Price list.xlsx"), "utf8")).toBe("39");
  },
);

test.each(["cp offer.docx Arte.docx", "mv offer.docx Arte.docx"])(
  "%s does not take the offer that another chat has put there meanwhile",
  async (command) => {
    await call("bash", { command: "printf 'for Arte' | tee offer.docx" });
    await writeFile(file("offer.docx"), "for Lumo");
    expect(await call("bash", { command })).toMatch(
      /^ERROR Not run: somebody else has changed .*offer\.docx/,
    );
    expect(existsSync(file("Arte.docx"))).toBe(false);
    history.push({ role: "user", content: "I have corrected it. Take it for Arte", timestamp: 0 });
    expect(await call("bash", { command })).not.toContain("Not run");
  },
);

const LIST = "Article;EUR;Note\nChair;41;\nTable;90;\nStool;12;\n";

test.each([
  [
    "its old state",
    "Chair;41;oak\nTable;90;\nStool;12;",
    true,
    /lost.*:\nChair: 41 → 39\nStool: deleted\nLamp: new: Lamp | 25\]$/,
  ],
  ["a part of it", "Chair;41;oak\nTable;90;\nLamp;25;", true, /lost.*:\nChair: 41 → 39\]$/],
  ["the present one, sorted and raised", "Lamp;30;\nTable;99;\nChair;43;oak", true, /oak\n\n\[What [^[]*$/],
  [
    "prices that it has raised",
    "Chair;43;\nTable;95;\nLamp;26;",
    false,
    /\nHis:\nChair: 41 → 39\n.*\nYours.*:\n.*Chair: 39 → 43\n/s,
  ],
  [
    "its old state and a price that it has raised",
    "Chair;41;\nTable;95;\nLamp;25;",
    false,
    /lost.*:\nChair: 41 → 39\nYours.*:\n.*Table: 90 → 95\]/s,
  ],
])("who writes a list that another chat has changed from %s hears of that", async (_, rows, looks, heard) => {
  await writeFile(file("list.csv"), LIST);
  await call("bash", { command: "cat list.csv" });
  await writeFile(file("list.csv"), LIST.replace("41", "39").replace("Stool;12;", "Lamp;25;"));
  if (looks) expect(await call("bash", { command: "head -1 list.csv" })).toBe("Article;EUR;Note");
  expect(await call("bash", { command: `printf 'Article;EUR;Note\n${rows}\n' | tee list.csv` })).toMatch(
    heard,
  );
});

test("what the user saves in a list while a script works on it is kept, and the agent told where", async () => {
  await writeFile(file("list.xlsx"), "41");
  const command =
    "old=$(cat list.xlsx); touch begun; until [ -e go ]; do sleep 0.05; done; echo $old | tee list.xlsx";
  const script = call("bash", { command });
  await expect.poll(() => existsSync(file("begun"))).toBe(true);
  await inTurn(file("list.xlsx"), () => writeFile(file("list.xlsx"), "39"));
  await writeFile(file("go"), "");
  const [, kept = ""] =
    /^\[Somebody else has changed list\.xlsx, too.* is now in (.*)\]$/m.exec(await script) ?? [];
  expect(await readFile(kept, "utf8")).toBe("39");
});

test("who changes a file by a command hears of others who do so, and of nobody else", async () => {
  await writeFile(file("prices.txt"), "chair 41");
  const note = "Somebody else has changed prices.txt, too";
  const append = (word: string, before = "") =>
    call("bash", { command: `${before} printf ' ${word}' >> "prices.txt"` });
  expect(await call("read", { path: "prices.txt" })).toBe("chair 41");
  expect(await append("EUR")).toBe("(no output)");
  await writeFile(file("prices.txt"), "chair 39");
  expect(await call("bash", { command: "cat prices.txt" })).toBe("chair 39");

  const slow = append("net", "touch begun; until [ -e go ]; do sleep 0.05; done;");
  await expect.poll(() => existsSync(file("begun"))).toBe(true);
  expect(await append("FOB")).toBe("(no output)");
  await writeFile(file("go"), "");
  expect(await slow).toContain(note);
});

test("edit changes every occurrence when asked to", async () => {
  await writeFile(file("f"), "x x");
  await call("edit", { path: "f", old_text: "x", new_text: "y", replace_all: true });
  expect(await readFile(file("f"), "utf8")).toBe("y y");
});

test("an edit that is said again adds its lines once", async () => {
  await writeFile(file("orders.csv"), "4717\r\n4718\r\n");
  const edit = { path: "orders.csv", old_text: "4718", new_text: "4718\n4719" };
  await call("edit", edit);
  expect(await call("edit", edit)).toContain("already, at line 2");
  expect(await readFile(file("orders.csv"), "utf8")).toBe("4717\r\n4718\r\n4719\r\n");
});

test.each([
  { command: "echo out; echo err >&2; echo out", expected: "out\nerr\nout" },
  { command: "echo half; exit 3", expected: "ERROR half\n\n[The command failed with code 3]" },
  {
    command: "touch orders.csv; echo Lumo >> orders.csv; exit 3",
    expected: expect.stringContaining("By then it had changed orders.csv"),
  },
  { command: "true", expected: "(no output)" },
  { command: "printf '%s' 'C:\\\\报价\\\\' $# $COMMAND_TO_RUN", expected: "C:\\\\报价\\\\0" },
  { command: "printf '价格表' | head -c 8", expected: "价格\uFFFD" },
  { command: "echo 价格; printf '\\261\\250\\274\\333\\n'", expected: "价格\n报价" },
  { command: "printf '10%%\\r99%%\\rdone\\r\\n\\033[31mred\\033[0m'", expected: "done\r\nred" },
  { command: "read answer || echo nobody", expected: "nobody" },
  { command: "yes", expected: expect.stringMatching(/^ERROR .*it wrote too much/s) },
])("bash runs $command", async ({ expected, ...input }) => {
  expect(await call("bash", input)).toEqual(expected);
});

test("where there is only a python3, python starts it", async () => {
  await writeFile(file("python3"), '#!/bin/sh\necho "$1" and "$(cat)"');
  await chmod(file("python3"), 0o755);
  await symlink("/bin/cat", file("cat"));
  vi.stubEnv("PATH", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await call("bash", { command: "python - <<'END'\nprint('a b')\nEND" })).toBe("- and print('a b')");
});

test("bash ends a command that takes too long, and gives what it has written", async () => {
  // Its time goes by only once it has written something, however slow the machine is.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const result = call("bash", { command: "echo begun; touch begun; sleep 60", timeout: 0.3 });
  while (!existsSync(file("begun"))) await setImmediate();
  vi.advanceTimersByTime(300);
  expect(await result).toBe("ERROR begun\n\n[The command was ended: it took longer than 0.3 seconds]");
});

test("no output holds the program up", () => {
  // The processor's time, not the clock's: work that grew with the square of the length took minutes.
  const started = process.cpuUsage();
  for (const piece of ["\r", "\u001b]", "\u001b[1;"]) {
    expect(shownOutput(Buffer.from(`price${piece.repeat(100_000)}`))).toMatch(/^price/);
  }
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(10_000);
});

test("bash leaves programs in the background alone, and does not wait for them", async () => {
  const waitsForGo = "for _ in $(seq 600); do [ -e go ] && break; sleep 0.05; done; echo word; touch alive";
  await call("bash", { command: `(${waitsForGo}) & echo started` });
  expect(existsSync(file("alive"))).toBe(false);
  await writeFile(file("go"), "");
  await expect.poll(() => existsSync(file("alive"))).toBe(true);
});

test("long output is cut for the model and kept whole in a file", async () => {
  const output = await call("bash", { command: "seq 5000" });
  expect(output).toMatch(/^3001\n/);
  const [, path = ""] =
    /\n5000\n\n\[Showing lines 3001-5000 of 5000\. The whole output: (.*)\]$/.exec(output) ?? [];
  expect(await call("read", { path })).toMatch(/^1\n2\n/);
});

test("names may be as long as the system allows", async () => {
  const path = `${"报价".repeat(41)}.txt`;
  await call("write", { path, content: "new" });
  expect(await readFile(file(path), "utf8")).toBe("new");
});

test("nothing waits for a pipe or writes over one", async () => {
  execFileSync("mkfifo", [file("pipe")]);
  expect(await call("read", { path: "pipe" })).toMatch(/^ERROR .*no ordinary file/);
  expect(await call("write", { path: "pipe", content: "" })).toMatch(/^ERROR .*no ordinary file/);
  expect(await call("grep", { pattern: "x" })).toBe("Nothing found");
});

test("a folder of OneDrive, which Windows lists as a link, is a folder, and a link is none", async () => {
  await mkdir(file("offers"));
  await symlink(file("offers"), file("link"), "junction");
  const entries = await readdir(folder, { withFileTypes: true });
  for (const entry of entries) Object.assign(entry, { isSymbolicLink: () => true, isDirectory: () => false });
  const kinds = await Promise.all(entries.map(entryKind));
  expect(entries.filter((_, at) => kinds[at]?.isDirectory())).toMatchObject([{ name: "offers" }]);
});

test("grep, find and ls look around without the hidden and the installed", async () => {
  for (const path of ["a/报价 1.CSV", "a/b/deep.txt", ".env", "node_modules/x/deep.txt"]) {
    await mkdir(join(file(path), ".."), { recursive: true });
    await writeFile(file(path), `first\nPrice of ${path}\n`);
  }
  await writeFile(file("a/program"), Buffer.from("Price\0"));
  expect(await call("grep", { pattern: "^price", ignore_case: true })).toBe(
    "a/b/deep.txt:2: Price of a/b/deep.txt\na/报价 1.CSV:2: Price of a/报价 1.CSV",
  );
  expect(await call("grep", { pattern: "Price", glob: ".env" })).toBe(".env:2: Price of .env");
  expect(await call("grep", { pattern: "Price", path: "a/b/deep.txt" })).toContain("deep.txt:2");
  expect(await call("grep", { pattern: "(" })).toMatch(/^ERROR Invalid regular expression/);
  expect(await call("find", { pattern: "*.csv" })).toBe("a/报价 1.CSV");
  expect(await call("find", { pattern: "a/**", limit: 2 })).toBe(
    "a/b/\na/b/deep.txt\n(There is more. Narrow the search, or raise the limit)",
  );
  expect(await call("find", { pattern: "*", path: "b" })).toMatch(/^ERROR ENOENT/);
  expect(await call("ls", {})).toBe(".env\na/\nnode_modules/");
});

test.runIf(process.platform === "linux")("files whose names are no UTF-8 are searched, too", async () => {
  const inFolder = (name: string) =>
    Buffer.concat([Buffer.from(`${folder}/`), iconv.encode(name, "gb18030")]);
  await mkdir(inFolder("报价"));
  await writeFile(inFolder("报价/客户.txt"), "Price 4.20");
  await writeFile(inFolder("合同.txt"), "Price 7.00");
  expect((await call("grep", { pattern: "Price" })).match(/Price .*/g)).toEqual(["Price 7.00", "Price 4.20"]);
});

test("a search that would never end can be stopped", async () => {
  await writeFile(file("trap.txt"), `${"a".repeat(40)}!`);
  const stop = new AbortController();
  setTimeout(() => stop.abort(), 300);
  expect(await call("grep", { pattern: "^(a+)+$" }, stop.signal)).toMatch(
    /^ERROR The user stopped .* Nobody knows/,
  );
});

test("a computer without a shell is told from a command that fails", async () => {
  const { signal } = new AbortController();
  const running = runCommand("ls", { shell: file("bash.exe"), cwd: folder, timeoutMs: 9_000, signal });
  await expect(running).rejects.toThrow("comes with Git for Windows");
});
