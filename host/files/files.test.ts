/*
 * Tests reading, listing, appending, watching, saving and previewing of files. The first tests
 * call the classes directly, with small pieces or a clock of their own where size or time matters;
 * the later ones send requests to a running `TestHost`. Nearly all files lie in one temporary
 * folder that is removed at the end, so a name used twice overwrites the earlier file. The test
 * that kills its host starts one for itself, while those under "over the API" share one.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { get as httpGet, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setImmediate } from "node:timers/promises";
import iconv from "iconv-lite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { TestHost, until } from "../../e2e/support/TestHost.ts";
import { materializeConversationFiles } from "../../shared/api/conversations.ts";
import * as filesApi from "../../shared/api/files.ts";
import { previewKey } from "../../shared/previewKey.ts";
import { FileChangeBatch } from "./FileChangeBatch.ts";
import { FileWatchService } from "./FileWatchService.ts";
import { HtmlPreviewSessionRegistry } from "./HtmlPreviewSessionRegistry.ts";
import { readDirectoryPage } from "./readDirectoryPage.ts";
import { SharedFolderWatches } from "./SharedFolderWatches.ts";
import { TextFileAppender } from "./TextFileAppender.ts";
import { TextFilePreviewReader } from "./TextFilePreviewReader.ts";
import { TextFileTailReader } from "./TextFileTailReader.ts";

const folder = mkdtempSync(join(tmpdir(), "tavo-files-"));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/** A new file below the test's folder. */
function file(name: string, content: string | Uint8Array): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

/**
 * Makes 1000 bytes: `count` times the control character 1, then the letter A. So 100 is exactly a
 * tenth, which still counts as text, and 101 is the first count above it.
 */
const controls = (count: number) => Buffer.concat([Buffer.alloc(count, 1), Buffer.alloc(1000 - count, 65)]);

test.each([
  ["an empty file", "", 10, { content: "", size: 0, truncated: false, binary: false }],
  ["a character cut in half", "价格", 4, { content: "价", size: 6, truncated: true, binary: false }],
  ["a last letter in another encoding", Buffer.from("café", "latin1"), 10, { content: "caf\uFFFD" }],
  ["less than a byte", "ab", 0.5, { content: "a", truncated: true }],
  ["a tenth of control characters", controls(100), 2000, { binary: false }],
  ["more than a tenth", controls(101), 2000, { binary: true, content: "" }],
  ["a zero byte", "a\0b", 2000, { binary: true }],
])("previews %s", async (_, content, bytes, preview) => {
  // Only the fields that a row names are compared. In the second row each character takes three
  // bytes: a limit of 4 ends inside the second one, so the preview holds the first alone, while
  // `size` still tells all 6 bytes.
  expect(await new TextFilePreviewReader().read(file("preview", content), bytes)).toMatchObject(preview);
});

// Reads backwards from the end, seven lines at a time. The file has an empty line before `end`,
// which the expected list leaves out: empty lines are skipped.
test("a file's last lines come page by page, each once, whatever the size of the pieces read", async () => {
  const lines = Array.from({ length: 40 }, (_, index) => `第${index}行`);
  const path = file("log", `${lines.join("\r\n")}\r\n\r\nend`);
  // Pieces of 3 bytes are shorter than any numbered line and split characters and line ends, 64
  // bytes hold several lines, and the largest size takes the whole file at once.
  for (const chunkSize of [3, 64, 65_536]) {
    const reader = new TextFileTailReader(chunkSize);
    const found: string[] = [];
    let page = await reader.read(path, 7);
    // The page that ends the loop is not collected. Were the first lines of the file to come with
    // a null offset, they would be missing from `found`.
    while (page.beforeOffset !== null) {
      // Later pages hold earlier lines, so each one goes in front of those already found.
      found.unshift(...page.lines.map(({ text }) => text));
      page = await reader.read(path, 7, page.beforeOffset);
    }
    expect(found).toEqual([...lines, "end"]);
  }
  // Offset 8 is where `c` starts, so it is left out. Before it, `a` starts at 0, `b` at 3 after
  // two bytes of line end, and the empty line at 6 is skipped. The broken limit of 2.7 still gives
  // both lines.
  const small = await new TextFileTailReader().read(file("small", "a\r\nb\r\n\r\nc"), 2.7, 8);
  expect(small).toMatchObject({ lines: [{ offset: 0 }, { offset: 3 }], beforeOffset: 0, hasMore: false });
});

test("a folder lists folders and links to them first, then names as people order them, up to its limit", async () => {
  const path = join(folder, "list");
  mkdirSync(join(path, "dir"), { recursive: true });
  for (const name of ["file10", "File2"]) file(join("list", name), "");
  // The type `junction` counts only on Windows, where such a link needs no special rights. Other
  // platforms ignore it.
  symlinkSync(join(path, "dir"), join(path, "work"), "junction");
  symlinkSync(join(path, "gone"), join(path, "dead"), "junction");
  const page = await readDirectoryPage(path, Number.NaN);
  // `work` leads to a folder and so stands among the folders, while `dead` leads nowhere and is
  // sorted as a file. `File2` comes before `file10` because case is ignored and numbers compare by
  // value.
  expect(page.entries.map(({ name }) => name)).toEqual(["dir", "work", "dead", "File2", "file10"]);
  expect(page.entries.filter(({ isLink }) => isLink)).toMatchObject([{ isDir: true }, { isDir: false }]);
  // A limit of 0 still gives one entry. The total is 2 although five entries exist: counting one
  // past the limit is enough to know that the list was cut.
  expect(await readDirectoryPage(path, 0)).toMatchObject({ entries: [{}], total: 2, truncated: true });
  // With exactly as many entries as the limit allows, nothing counts as cut.
  expect(await readDirectoryPage(path, 5)).toMatchObject({ total: 5, truncated: false });
});

test("appends land in order, also when their folder vanishes in between", async () => {
  const appender = new TextFileAppender();
  const path = join(folder, "new", "log.txt");
  // All three start without waiting for each other, and the folder `new` does not exist yet. The
  // appender has to make it and still keep the order of the calls.
  await Promise.all(["a", "b", "c"].map((text) => appender.append(path, text)));
  expect(await new TextFilePreviewReader().read(path, 9)).toMatchObject({ content: "abc" });
  // The same appender made this folder before, so it must not rely on it being there still.
  // Afterwards the new file holds only `d`.
  rmSync(join(folder, "new"), { recursive: true, maxRetries: 5 });
  await appender.append(path, "d");
  expect(await new TextFilePreviewReader().read(path, 9)).toMatchObject({ content: "d" });
});

describe("watching", () => {
  test("a flurry becomes one event, and a flood one that names the folder alone", () => {
    const events: filesApi.FileChangeEvent[] = [];
    const batch = new FileChangeBatch("/root", (event) => events.push(event));
    // Three reports about one path shrink to a single change, which stays a `create` although
    // changes followed.
    for (const type of ["create", "change", "change"] as const) batch.add(type, "/root/a");
    batch.flush();
    // Too many different paths to list one by one: the event then names only the root and sets
    // `overflow`, so a receiver has to look at the folder again.
    for (let count = 0; count < 5000; count++) batch.add("change", `/root/${count}`);
    batch.flush();
    // Nothing was added since the last flush, so no third event may appear in the list below.
    batch.flush();
    expect(events).toEqual([
      {
        type: "create",
        path: "/root",
        paths: ["/root/a"],
        changes: [{ type: "create", path: "/root/a" }],
        overflow: false,
      },
      {
        type: "create",
        path: "/root",
        paths: ["/root"],
        changes: [{ type: "create", path: "/root" }],
        overflow: true,
      },
    ]);
  });

  test("a file is watched on when another takes its place, until the last watcher leaves", async () => {
    const events: filesApi.FileChangeEvent[] = [];
    const watches = new FileWatchService((event) => events.push(event));
    const path = file("watched", "1");
    // Two watchers of one path are counted. The single `unwatch` that follows must leave the watch
    // in place for the other.
    await Promise.all([watches.watch(path), watches.watch(path)]);
    watches.unwatch(path);
    for (let round = 1; round <= 2; round++) {
      // Moves another file over the watched one. A watch tied to the old file would go silent, and
      // the second round shows that the watch also survived the first replacement.
      renameSync(file("next", "2"), path);
      await until(() => events.length === round);
    }
    expect(new Set(events.flatMap((event) => event.paths))).toEqual(new Set([path]));
    const other = file("other", "1");
    await watches.watch(other);
    // The second and last watcher leaves, so the write that follows must go unreported.
    watches.unwatch(path);
    writeFileSync(path, "3");
    // Told of after anything that would be told of the first.
    writeFileSync(other, "2");
    await until(() => events.some(({ paths }) => paths.includes(other)));
    watches.unwatch(other);
    // Still the two events of the two rounds. By now the change of `other` has arrived, so waiting
    // any longer for a third is needless.
    expect(events.filter(({ paths }) => paths.includes(path))).toHaveLength(2);
    await expect(watches.watch(join(folder, "missing"))).rejects.toThrow("ENOENT");
  });

  test("folders that lie in each other share one watch, whichever of them comes and goes", async () => {
    const changed: string[] = [];
    const watches = new FileWatchService(
      ({ paths }) => changed.push(...paths),
      new SharedFolderWatches().watch,
    );
    const [top, inner] = [join(folder, "Top"), join(folder, "Top", "mid", "Inner")];
    mkdirSync(inner, { recursive: true });
    // Proves that the inner folder is still watched: it makes a file there and waits until exactly
    // that path is reported. Each call needs a new name, since `changed` keeps the old ones.
    const tellsOf = async (name: string) => {
      const path = join(inner, name);
      writeFileSync(path, "");
      await until(() => changed.includes(path));
    };
    await watches.watch(inner);
    await tellsOf("a");
    // The outer folder joins after the inner one and leaves before it. Neither step may interrupt
    // the reports about the inner folder.
    await watches.watch(top);
    await tellsOf("b");
    // Lies in `mid`, between the two watched folders and directly in neither, so it must not be
    // reported even if a shared watch notices it.
    writeFileSync(join(top, "mid", "unwatched"), "");
    watches.unwatch(top);
    await tellsOf("c");
    // Checked only after `c` was reported, so that the earlier write had time to show up.
    expect(changed.filter((path) => path.includes("unwatched"))).toEqual([]);
    watches.closeAll();
  });

  test("asking again watches a folder that was deleted and made anew", async () => {
    const changed: string[] = [];
    const watches = new FileWatchService(({ paths }) => changed.push(...paths));
    const path = join(folder, "remade");
    mkdirSync(path);
    await watches.watch(path);
    // The path now names another folder, while the service still holds a watch on the deleted one.
    // No `unwatch` comes in between, so the second `watch` has to notice this by itself instead of
    // merely counting one more watcher.
    rmSync(path, { recursive: true, maxRetries: 5 });
    mkdirSync(path);
    await watches.watch(path);
    writeFileSync(join(path, "new"), "");
    await until(() => changed.includes(join(path, "new")));
    watches.closeAll();
  });
});

test("a host killed in the middle of a save leaves the old file or the new one", async () => {
  const host = await TestHost.start();
  const place = join(host.home, "work");
  mkdirSync(place);
  const path = join(place, "orders.csv");
  // Each character takes three bytes, so the old text has 3000 bytes and the new one 30 million,
  // enough for the save to last until the host is killed.
  const [old, next] = ["旧".repeat(1000), "新".repeat(10_000_000)];
  writeFileSync(path, old);
  // Not awaited, since the kill has to fall into the save. The call may fail when its host dies,
  // and the `catch` keeps that from failing the test.
  const saving = host.call(filesApi.writeTextFile, { path, content: next }).catch(() => {});
  // Whatever changes first: the file itself, or what stands beside it.
  while (readdirSync(place).length === 1 && statSync(path).size === old.length * 3) await setImmediate();
  await host.kill();
  await saving;
  // Which of the two remains depends on the moment of the kill. An empty, cut or mixed file would
  // equal neither.
  expect([old, next].includes(readFileSync(path, "utf8"))).toBe(true);
  rmSync(host.home, { recursive: true, maxRetries: 5 });
});

test("a preview session lives while it is used, and the oldest gives way to the 65th", async () => {
  // The registry asks this variable for the time, so the test moves the clock by assigning to it.
  let now = 0;
  const minutes = (count: number) => count * 60_000;
  const sessions = new HtmlPreviewSessionRegistry(() => now);
  const path = file("page.html", "");
  const first = await sessions.create(path);
  // The loop assigns to `now` itself. The pauses are 29 minutes each, and the session still lives
  // 58 minutes after it was made, so each use must have prolonged it.
  for (now of [minutes(29), minutes(58)]) expect(await sessions.resolve(first.id, "")).toBe(path);
  // That is 31 minutes after the last use, and the session has run out.
  now = minutes(89);
  expect(await sessions.resolve(first.id, "")).toBeUndefined();
  const { id } = await sessions.create(path);
  // Together with the one before the loop this makes 65 sessions. The clock stands still
  // meanwhile, so the first is gone because of the number and not because of its age.
  for (let count = 0; count < 64; count++) await sessions.create(path);
  expect(await sessions.resolve(id, "")).toBeUndefined();
});

describe("over the API", () => {
  let host: TestHost;
  beforeAll(async () => {
    host = await TestHost.start();
  });
  afterAll(() => host.dispose());

  test.skipIf(process.platform === "win32")("a pipe or a device is refused, and hangs nothing", async () => {
    const pipe = join(folder, "pipe");
    execFileSync("mkfifo", [pipe]);
    // A pipe that nobody writes to would keep a reader waiting, and `/dev/zero` never ends. A
    // route that tried to read either one would show up as a test that runs out of time.
    for (const path of [pipe, "/dev/zero"]) {
      const answers = await Promise.all([
        host.call(filesApi.readTextFile, { path }),
        host.call(filesApi.readFileBytes, { path }),
        host.call(filesApi.readTextPreview, { path }),
        host.call(filesApi.readTextTailLines, { path }),
        host.call(filesApi.writeTextFile, { path, content: "a" }),
        host.call(filesApi.appendTextFile, { path, content: "a" }),
        host.call(filesApi.copyFile, { from: path, to: join(folder, "copy") }),
        host.call(materializeConversationFiles, {
          conversationId: "c",
          files: [{ id: "f", name: "a.txt", filePath: path, size: 1, mode: "copy", kind: "file" }],
        }),
      ]);
      // Searches the whole answer as text, so it does not matter where in it a route puts its
      // error.
      for (const answer of answers) expect(JSON.stringify(answer)).toContain("no ordinary file");
    }
  });

  const get = async (path: string, headers: Record<string, string> = {}) => {
    // Unlike `fetch` it can ask for a host by another name.
    const request = httpGet(host.apiBase + path, { headers });
    // Waits for status and headers only; the body is read to its end by `text` below. If the
    // request fails, `once` rejects.
    const [answer] = (await once(request, "response")) as [IncomingMessage];
    return {
      status: answer.statusCode,
      text: await text(answer),
      type: answer.headers["content-type"],
      range: answer.headers["content-range"],
    };
  };

  // An end beyond the file is cut, so 100-199 becomes 100-149. A leading minus counts from the
  // end: -50 gives the last 50 bytes, and -999 gives all of them. Refused are a start at 150, a
  // suffix of no bytes, a backward range, several ranges and another unit.
  test.each([
    ["bytes=0-", 206, [0, 149]],
    ["bytes=100-199", 206, [100, 149]],
    ["bytes=-50", 206, [100, 149]],
    ["bytes=-999", 206, [0, 149]],
    ["bytes=150-", 416],
    ["bytes=-0", 416],
    ["bytes=9-3", 416],
    ["bytes=0-1,4-5", 416],
    ["items=0-1", 416],
  ])("the range %s of 150 bytes answers %i", async (range, status, bytes: number[] = []) => {
    // The codes run from 33 to 122, each a single byte in UTF-8, so 150 characters are 150 bytes.
    // Neighbours differ, so a range that is off by one is noticed.
    const content = Array.from({ length: 150 }, (_, index) => String.fromCharCode(33 + (index % 90))).join(
      "",
    );
    const path = file("photo.JPG", content);
    // Rows that expect 416 name no bytes. The defaults then make `slice(0, 0)`, so the body must
    // be empty.
    const [start = 0, end = -1] = bytes;
    expect(await get(`/fs/preview?path=${path}&token=${host.apiToken}`, { Range: range })).toMatchObject({
      status,
      text: content.slice(start, end + 1),
      range: status === 206 ? `bytes ${start}-${end}/150` : "bytes */150",
    });
  });

  test.skipIf(process.platform === "win32")(
    "a write keeps a file's link and permissions, and leaves a protected one alone",
    async () => {
      const write = (path: string, content: string) => host.call(filesApi.writeTextFile, { path, content });
      const script = file("run.sh", "old");
      // A newly made file gets no execute bits by default, so this mode can only remain if the
      // write carries it over.
      chmodSync(script, 0o750);
      const link = join(folder, "link.sh");
      symlinkSync(script, link);
      expect(await write(link, "new")).toMatchObject({ success: true });
      // Moving a new file onto the path of the link would have replaced the link and left the
      // script with its old text.
      expect(lstatSync(link).isSymbolicLink()).toBe(true);
      expect(statSync(script).mode & 0o777).toBe(0o750);
      expect(readFileSync(script, "utf8")).toBe("new");
      expect(await write(join(folder, "fresh.txt"), "价")).toMatchObject({ success: true });
      // A write makes a missing file but not a missing folder.
      expect(await write(join(folder, "nowhere", "a.txt"), "a")).toMatchObject({ success: false });
      // Permission bits do not stop root, so the rest would fail there.
      if (process.getuid?.() === 0) return;
      // Moving a file over another needs rights on the folder only, so the write has to look at
      // the protection of the file itself.
      chmodSync(script, 0o400);
      expect(await write(script, "other")).toMatchObject({ success: false });
      expect(readFileSync(script, "utf8")).toBe("new");
    },
  );

  test("an SVG picture whose references multiply to millions of elements is refused", async () => {
    // Each group draws the one before it ten times. Three levels thus draw 1000 circles and thirty
    // draw 10^30, although that file has only some 300 `use` elements. Its size alone tells
    // nothing about the work.
    const levels = (count: number) =>
      Array.from(
        { length: count },
        (_, level) => `<g id="g${level + 1}">${`<use href="#g${level}"/>`.repeat(10)}</g>`,
      ).join("");
    const picture = (count: number) =>
      file(
        `${count}.svg`,
        `<svg><circle id="g0" fill="#fff"/>${levels(count)}<use href="#g${count}"/></svg>`,
      );
    const answers = [3, 30].map((count) => host.fetch(`/fs/preview?path=${picture(count)}`));
    expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([200, 422]);
  });

  test("previews need the token and name a file, and an image's script stays locked up", async () => {
    const svg = file("drawing.svg", "<svg/>");
    const withToken = { "X-TavoAgent-Token": host.apiToken };
    expect(await get(`/fs/preview?path=${svg}`)).toMatchObject({ status: 401, text: "Unauthorized" });
    // The right token in the header does not make up for a wrong one in the address.
    expect(await get(`/fs/preview?path=${svg}&token=wrong`, withToken)).toMatchObject({ status: 401 });
    expect(await get("/fs/preview?path=drawing.svg", withToken)).toMatchObject({ status: 400 });
    expect(await get(`/fs/preview?path=${folder}`, withToken)).toMatchObject({
      status: 404,
      text: "File not found",
    });
    // The key is made from path and token together. It opens this one file without the token in
    // the address, and the line after next shows that it opens no other path.
    const key = previewKey(svg, host.apiToken);
    expect(await get(`/fs/preview?path=${svg}&key=${key}`)).toMatchObject({ status: 200, text: "<svg/>" });
    expect(await get(`/fs/preview?path=${folder}&key=${key}`)).toMatchObject({ status: 401 });
    const answer = await host.fetch(`/fs/preview?path=${svg}`);
    // A bare `sandbox` policy allows no scripts, so one inside the picture stays dead when it is
    // opened in a frame.
    expect(answer.headers.get("content-security-policy")).toBe("sandbox");
  });

  test("a previewed page gets the files beside it and nothing else", async () => {
    const site = join(folder, "site");
    mkdirSync(join(site, "css"), { recursive: true });
    file("site/价格 1.html", "<h1>Prices</h1>");
    file("site/css/a.css", "a{}");
    file("site/.env", "SECRET");
    file("outside.txt", "SECRET");
    // The link lies inside the site but leads out of it. Its ending is one that pages may load, so
    // only the resolving of the path can refuse it.
    symlinkSync(join(folder, "outside.txt"), join(site, "link.txt"));
    const opened = await host.call(filesApi.createHtmlPreviewSession, { path: join(site, "价格 1.html") });
    if (!opened.success) throw new Error("No session");
    const { urlPath } = opened.data;
    // The address of the session's folder, with its slash at the end. Files beside the page are
    // asked for relative to it.
    const base = urlPath.slice(0, urlPath.lastIndexOf("/") + 1);
    // Only the start of the body is matched, since the host appends a script to HTML pages.
    const page = {
      status: 200,
      text: expect.stringMatching(/^<h1>Prices<\/h1>/),
      type: "text/html; charset=utf-8",
    };
    const itsHost = { Host: "preview.localhost" };
    const refused = { status: 404, text: "HTML preview session or file not found" };
    expect(await get(urlPath, itsHost)).toMatchObject(page);
    // Without a file name, the session answers with the page it was opened for.
    expect(await get(base, itsHost)).toMatchObject(page);
    expect(await get(`${base}css/a.css`, itsHost)).toMatchObject({ status: 200, text: "a{}" });
    // In turn a hidden file, a link that leads outside, an encoded `../`, a folder and a missing
    // file. All get the same answer, so a page cannot tell what exists.
    for (const path of [".env", "link.txt", "%2e%2e%2foutside.txt", "css", "missing.js"]) {
      expect(await get(base + path, itsHost)).toMatchObject(refused);
    }
    // There it would share its origin with frames whose addresses hold the token.
    expect(await get(urlPath)).toMatchObject(refused);

    // Overwrites the page in the given encoding and returns the content type it is then served
    // with. The session stays the same, so the encoding has to be found anew on each request.
    const types = async (text: string, encoding: string) => {
      writeFileSync(join(site, "价格 1.html"), iconv.encode(text, encoding));
      return (await get(urlPath, itsHost)).type;
    };
    // GB18030 contains GBK, so naming it reads these bytes correctly.
    expect(await types("<h1>价格表</h1>", "gbk")).toBe("text/html; charset=gb18030");
    // The page claims UTF-8, but its bytes are not valid UTF-8. The header has to name the real
    // encoding, since browsers put it above the `meta` element.
    expect(await types('<meta charset="utf-8"><h1>价格表</h1>', "gbk")).toBe("text/html; charset=gb18030");
    // It says so itself.
    expect(await types('<meta charset="windows-1252"><h1>Größe</h1>', "latin1")).toBe("text/html");
  });

  test.each([
    [
      filesApi.readTextPreview,
      { path: "/", maxBytes: 0 },
      "INVALID_PARAMS",
      "maxBytes must be a positive number",
    ],
    [
      filesApi.readTextTailLines,
      { path: "/", maxLines: 501 },
      "INVALID_PARAMS",
      "maxLines must be between 1 and 500",
    ],
    [filesApi.removePath, { path: " " }, "BAD_REQUEST", "Missing path"],
    [filesApi.appendTextFile, { path: "/x" }, "INVALID_PARAMS", "path and string content are required"],
    [filesApi.watchPath, { path: "/nowhere" }, "FS_WATCH_ERROR", /ENOENT/],
    [filesApi.readDir, { path: "/nowhere" }, "FS_ERROR", /ENOENT/],
    [filesApi.removePath, { path: folder }, "FS_ERROR", /directory/],
  ])("%o refuses %j", async (route, input, code, message) => {
    // The rows mix routes with different inputs, which no single call type fits, hence `as never`.
    // Fixed messages are compared in full, those of the system by a pattern only.
    expect(await host.call(route as never, input as never)).toMatchObject({
      success: false,
      error: { code, message: typeof message === "string" ? message : expect.stringMatching(message) },
    });
  });
});
