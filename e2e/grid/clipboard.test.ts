/*
 * Moves ranges through the clipboard and checks what arrives in LibreOffice, in a newly mounted
 * sheet or back in the same one. One window serves the tests in turn, so each test mounts its own
 * sheet before it acts. A copy may reach the clipboard only some time after the key press, which
 * is why the helpers poll. Such a poll proves something only if the state before it could not
 * satisfy it already, so the clipboard or the target cell is first emptied or set to something
 * known. Results are read back as cell texts, merges and styles.
 */
import { execFile } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { changesOf, ORDINARY_TEXTS } from "../support/ordinaryTexts.ts";
import { lacks } from "../support/systemPackages.ts";
import { GridWindow } from "./support/GridWindow.ts";
import { sheetOf } from "./support/sheets.ts";

const grid = new GridWindow();

/**
 * The texts include a quote mark, a line break inside a cell and characters that HTML reads as
 * markup, which each need escaping on the way. The 0 beside the first text points at `styles[0]`.
 * The merge covers three cells that must still arrive as empty ones, or the third column would
 * slip to the left.
 */
const OFFER = sheetOf(
  [
    [["报价单", 0], "", 'the 1/2" size'],
    ["", "", "FOB\n宁波"],
    ["<b>&", "", "12.5"],
  ],
  {
    merges: ["A1:B2"],
    styles: [
      {
        font: { bold: true, size: 14 },
        color: "#ff0000",
        bgcolor: "#ffff00",
        border: { top: ["dashed", "#0000ff"] },
      },
    ],
  },
);
const OFFER_TEXTS = [
  ["报价单", "", 'the 1/2" size'],
  ["", "", "FOB\n宁波"],
  ["<b>&", "", "12.5"],
];

async function copyOffer(): Promise<void> {
  await grid.mount(OFFER, { mode: "read" });
  // Without this, the table of an earlier copy could end the poll below before the new copy has
  // arrived.
  await grid.setClipboard({ "text/plain": "" });
  await grid.drag("A1", "C3");
  await grid.press("Control+c");
  await expect.poll(() => grid.clipboard("text/html")).toContain("<table>");
}

/**
 * Returns once the cell at `ref` has a text. That cell must therefore be empty beforehand, or the
 * wait ends at once, and the first cell of the pasted range must not be empty, or the wait times
 * out.
 */
async function pasteAt(ref: string, key = "Control+v"): Promise<void> {
  await grid.click(ref);
  await grid.press(key);
  await expect.poll(() => grid.texts(ref)).not.toEqual([[""]]);
}

/** The first sheet that LibreOffice makes of a text: the cells' texts, and the spans of merged ones. */
async function readByLibreOffice(folder: string, text: string, filter: string): Promise<string[][]> {
  writeFileSync(join(folder, "copied.txt"), text);
  // A profile inside the folder keeps this run apart from a LibreOffice that is already open,
  // which would otherwise take over the request.
  const profile = `-env:UserInstallation=${pathToFileURL(join(folder, "profile"))}`;
  // The input filter has to be named, because the file ends in .txt even when it holds HTML. The
  // result is one flat XML file in the working folder, and a second call overwrites both files.
  await promisify(execFile)(
    "soffice",
    [profile, "--headless", `--infilter=${filter}`, "--convert-to", "fods", "copied.txt"],
    { cwd: folder },
  );
  const xml = readFileSync(join(folder, "copied.fods"), "utf8");
  // Node has no DOMParser, so the page parses the XML. It goes in as an argument because the
  // function runs in the browser and cannot see the variables out here.
  return grid.page.evaluate((xml) => {
    const rows = new DOMParser().parseFromString(xml, "text/xml").getElementsByTagName("table:table-row");
    return [...rows].map((row) =>
      [...row.children].flatMap((cell) => {
        // A missing attribute stands for 1.
        const count = (name: string) => Number(cell.getAttribute(`table:number-${name}`) ?? 1);
        const text = [...cell.children].map((line) => line.textContent).join("\n");
        // The mark depends on the rows alone: a merge of 2 by 2 adds " [2x2]", while one within a
        // single row would add nothing.
        const span =
          count("rows-spanned") > 1 ? ` [${count("rows-spanned")}x${count("columns-spanned")}]` : "";
        // Equal neighbours can be stored once with a repeat count, so one empty cell with a count
        // of 2 becomes two empty texts and the columns stay aligned.
        return Array(count("columns-repeated")).fill(text + span);
      }),
    );
  }, xml);
}

test.skipIf(lacks("libreoffice-calc"))(
  "a copied range arrives whole in LibreOffice, as a table and as text",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "tavo-grid-"));
    // Registered before anything can fail, so the folder goes away after a failed test too.
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    await copyOffer();
    const asText = await readByLibreOffice(
      folder,
      await grid.clipboard("text/plain"),
      "Text - txt - csv (StarCalc):9,34,76",
    );
    const asTable = await readByLibreOffice(folder, await grid.clipboard("text/html"), "HTML (StarCalc)");
    expect(asText).toEqual(OFFER_TEXTS);
    // Plain text cannot carry a merge, so the span mark is expected here and not in `asText`.
    expect(asTable).toEqual([["报价单 [2x2]", "", 'the 1/2" size'], ...OFFER_TEXTS.slice(1)]);

    // Read as numbers, the first would shrink to 1, and the second, with 18 digits, would lose its
    // last ones, as a double cannot hold them exactly.
    const numbers = ["0000001", "310120261234567892"];
    await grid.mount(sheetOf([numbers]), { mode: "read" });
    await grid.drag("A1", "B1");
    await grid.press("Control+c");
    // The clipboard still holds the table of the first copy, so waiting for "<table>" would end
    // too early.
    await expect.poll(() => grid.clipboard("text/html")).toContain("0000001");
    expect(await readByLibreOffice(folder, await grid.clipboard("text/html"), "HTML (StarCalc)")).toEqual([
      numbers,
    ]);
  },
);

test("a range copied in one grid is pasted in another with span and style, or as values alone", async () => {
  await copyOffer();
  await grid.mount(sheetOf([]));
  await pasteAt("B2");
  await pasteAt("B6", "Control+Shift+v");
  expect([await grid.texts("B2:D4"), await grid.texts("B6:D8")]).toEqual([OFFER_TEXTS, OFFER_TEXTS]);
  // The merge A1:B2 moves with the paste by one row and one column. The paste of values at B6 adds
  // none.
  expect((await grid.record()).merges).toEqual(["B2:C3"]);
  // Rows and columns count from 0 here, so these are B2 and B6, the first cells of the two pastes.
  const styles = await grid.page.evaluate(() => [
    gridPage.grid.cellStyle(1, 1),
    gridPage.grid.cellStyle(5, 1),
  ]);
  expect(styles).toMatchObject([OFFER.styles?.[0], undefined]);
});

test("ordinary texts are the same in the grid that they are copied to", async () => {
  await grid.mount(sheetOf(ORDINARY_TEXTS.map((text) => [text])), { mode: "read" });
  await grid.setClipboard({ "text/plain": "" });
  await grid.click("A1");
  await grid.press("Control+a");
  await grid.press("Control+c");
  await expect.poll(() => grid.clipboard("text/html")).toContain("<table>");
  await grid.mount(sheetOf([]));
  await pasteAt("A1");
  // One text per row keeps row n of the paste comparable with text n of the list.
  const pasted = await grid.texts(`A1:A${ORDINARY_TEXTS.length}`);
  // Between programs, tables have the result of a formula, and no blanks at the edges.
  expect(changesOf(pasted.map(([text]) => text))).toEqual({
    ...{ "=1+1": "2", "    four blanks": "four blanks", "12\u00a0500,00": "12 500,00" },
  });
});

test("a table that LibreOffice wrote is pasted with its spans and styles, as one step", async () => {
  await grid.mount(sheetOf([]));
  await grid.setClipboard({
    "text/html": readFileSync(join(import.meta.dirname, "fixtures", "libreOfficeTable.html.txt"), "utf8"),
  });
  await pasteAt("A1");
  expect([await grid.texts("A1:C2"), (await grid.record()).merges]).toEqual([
    [
      ["报价单", "", "FOB\nNingbo"],
      ["", "", "12.5"],
    ],
    ["A1:B2"],
  ]);
  expect(
    await grid.page.evaluate(() => [gridPage.grid.cellStyle(0, 0), gridPage.grid.cellStyle(0, 2)]),
  ).toMatchObject([
    {
      font: { name: "Noto Sans CJK SC" },
      color: "#ff0000",
      bgcolor: "#ffff00",
      align: "center",
      border: { left: ["thin", "#0000ff"] },
    },
    { font: { italic: true }, underline: true },
  ]);
  // A single undo has to take back texts, merges and styles together; a paste recorded in several
  // steps would leave some of them behind.
  await grid.press("Control+z");
  expect(await grid.record()).toMatchObject({ merges: [], styles: [] });
});

test("only the lines that Excel shows are lines in the pasted cell", async () => {
  await grid.mount(sheetOf([]));
  // The <br> is a line break, while the line ends and indents of the source collapse to one blank,
  // or to nothing right after the <br>.
  const cell = '<td style="white-space:normal">FOB<br>\r\n  Ningbo, all\r\n  included</td>';
  await grid.setClipboard({ "text/html": `<table><tr>${cell}</tr></table>` });
  await pasteAt("A1");
  expect(await grid.texts("A1")).toEqual([["FOB\nNingbo, all included"]]);
});

test("pasted HTML runs nothing, fetches nothing and restyles nothing, and its spans are cut", async () => {
  // Collects the path of each request that reaches the server. The addresses in the HTML differ in
  // their paths, so a failure names the element that asked.
  const asked: unknown[] = [];
  const server = createServer((request, response) => response.end(void asked.push(request.url)));
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  // The browser may keep connections open, and `close()` alone would wait for them.
  onTestFinished(() => void server.close().closeAllConnections());
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const html = `<style>@import "${outside}/import"; body, :host { color: #00ff00; display: block; background: url(${outside}/rule) }
    .sum { font-weight: 700; background: #ff0000 url(${outside}/class) }</style><link rel="stylesheet" href="${outside}/link">
    <table background="${outside}/table"><tr><td class="sum" rowspan="1000000" colspan="1000000" style="list-style-image: url(${outside}/style)">
    safe<script>window.ran = true</script><img src="${outside}/img" onerror="window.ran = true"><iframe src="${outside}/frame"></iframe><tr></table>`;
  await grid.mount(sheetOf([]));
  await grid.click("A1");
  // By an event of our own: the browser would clean the HTML on its way to the clipboard, which other programs don't.
  const outcome = await grid.page.evaluate((html) => {
    const colors = new Set([getComputedStyle(document.body).color]);
    const compute = window.getComputedStyle;
    // A style sheet that reached the page for a moment only would be gone again afterwards. So the
    // body's colour is sampled whenever the paste asks for a computed style, and a second colour
    // in the set gives it away.
    window.getComputedStyle = (element) => {
      colors.add(compute(document.body).color);
      return compute(element);
    };
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/html", html);
    // Dispatching runs the listeners before it returns, so the cell can be read straight after it.
    document.activeElement?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
    window.getComputedStyle = compute;
    return {
      colors: colors.size,
      ran: "ran" in window,
      cell: gridPage.grid.cell(0, 0),
      style: gridPage.grid.cellStyle(0, 0),
    };
  }, html);
  // Bold and the red fill come from the `.sum` rule, so the pasted style sheet has to count for
  // the cell while the page keeps its one colour.
  expect(outcome).toMatchObject({
    colors: 1,
    ran: false,
    cell: { text: "safe", merge: [1, 999] },
    style: { font: { bold: true }, bgcolor: "#ff0000" },
  });
  // Anything that the paste had asked for would have come before this.
  await grid.frame();
  // The empty answer is no picture, so `decode()` rejects. The catch drops that, as only the
  // request matters.
  await grid.page.evaluate(
    (src) =>
      Object.assign(new Image(), { src })
        .decode()
        .catch(() => {}),
    `${outside}/last`,
  );
  expect(asked).toEqual(["/last"]);
});

test("the grid's own copy wins until it is dropped, and merged cells refuse it", async () => {
  await grid.mount(sheetOf([["=B1+1"]], { merges: ["D1:E1"] }), { events: ["pasted-clipboard"] });
  await grid.click("A1");
  await grid.press("Control+c");
  // The formula moves with its cell, so "=B1+1" becomes "=B2+1" one row down.
  await pasteAt("A2");
  await grid.click("D1");
  await grid.press("Control+v");
  await grid.part("notice").waitFor();
  await grid.press("Escape");
  await grid.setClipboard({ "text/plain": "from\toutside" });
  await grid.chooseFromContextMenu("A3", "Paste");
  await expect
    .poll(() => grid.texts("A1:D3"))
    .toEqual([
      ["=B1+1", "", "", ""],
      ["=B2+1", "", "", ""],
      ["from", "outside", "", ""],
    ]);
  // Of the three pastes, including the refused one on D1, just one is announced.
  expect(await grid.heard()).toMatchObject([["pasted-clipboard", { len: 100 }]]);
});

test("what is cut in a sheet that can only be read goes out as it is shown, and stays where it is", async () => {
  const texts = ["HT-1001", '="0000001"', "=2*3"];
  await grid.mount(sheetOf([texts]), { mode: "read" });
  await grid.setClipboard({ "text/plain": "older" });
  await grid.drag("A1", "C1");
  await grid.press("Control+x");
  // The clipboard gets results, 0000001 and 6, while the cells keep their formulas.
  await expect.poll(() => grid.clipboard("text/plain")).toBe("HT-1001\t0000001\t6");
  expect(await grid.texts("A1:C1")).toEqual([texts]);
});
