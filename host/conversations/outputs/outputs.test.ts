import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { OutputManifest } from "../../../shared/conversationFiles.ts";
import { ConversationFolders } from "../ConversationFolders.ts";
import { ConversationAttachmentService } from "./ConversationAttachmentService.ts";
import { ConversationOutputResolver } from "./ConversationOutputResolver.ts";
import { ConversationOutputSnapshotService } from "./ConversationOutputSnapshotService.ts";

let home: string;
let workspace: string;
let outputs: string;
let folders: ConversationFolders;
let resolver: ConversationOutputResolver;
let snapshots: ConversationOutputSnapshotService;
let attachments: ConversationAttachmentService;

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "tavo-outputs-")));
  vi.stubEnv("HOME", home);
  vi.stubEnv("USERPROFILE", home);
  workspace = join(home, "work");
  mkdirSync(workspace);
  folders = new ConversationFolders(join(home, "data"));
  outputs = folders.outputs("c");
  resolver = new ConversationOutputResolver(folders, async (id) => (id === "c" ? workspace : null));
  snapshots = new ConversationOutputSnapshotService(folders);
  attachments = new ConversationAttachmentService(folders, resolver, snapshots);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Makes a file whose text tells where it was made. */
function file(...path: string[]): string {
  const place = join(...path);
  mkdirSync(dirname(place), { recursive: true });
  writeFileSync(place, place);
  return place;
}

const capture = (...paths: string[]) =>
  snapshots.captureMany(
    "c",
    paths.map((rawPath) => ({ rawPath, source: "tool-output", refId: "call", refKind: "write" })),
  );
const manifestText = () => readFileSync(join(outputs, "manifest.json"), "utf8");
const entries = () => (JSON.parse(manifestText()) as OutputManifest).entries;

async function resolve(originalPath: string, workspacePath: string | null = workspace) {
  const [source] = await resolver.resolveMany([{ conversationId: "c", originalPath, workspacePath }]);
  return source;
}

describe("a file that a message names", () => {
  /** What the file that was found says of itself. */
  const found = async (...reference: Parameters<typeof resolve>) => {
    const source = await resolve(...reference);
    return source?.status === "available" ? readFileSync(source.path, "utf8") : source?.status;
  };

  test("is found where it lies, by its path in the workspace before its bare name, and else as its copy", async () => {
    const [named, inFolder] = [file(workspace, "index.html"), file(workspace, "out", "index.html")];
    expect(await found(named)).toBe(named);
    expect(await found("out/index.html")).toBe(inFolder);
    expect(await found("elsewhere/index.html")).toBe(named);
    await capture(inFolder);
    rmSync(inFolder);
    expect(await resolve(inFolder)).toMatchObject({ isFromSnapshot: true });
    expect(await found(inFolder)).toBe(inFolder);
    rmSync(named);
    expect(await found("moved/index.html")).toBe(inFolder);
    rmSync(join(outputs, "files"), { recursive: true, maxRetries: 5 });
    expect(await resolve(inFolder)).toMatchObject({ status: "skipped", entry: { originalPath: inFolder } });
  });

  test("is never read outside the conversation's own folders", async () => {
    const secret = file(home, "secret.txt");
    symlinkSync(home, join(workspace, "link"));
    // It would be found if it were followed first; a path on another host must not even be looked at.
    symlinkSync(file(workspace, "own.txt"), join(home, "from-outside.txt"));
    for (const path of [
      join(home, "from-outside.txt"),
      secret,
      "../secret.txt",
      "~/secret.txt",
      "link/secret.txt",
      `${workspace}/../secret.txt`,
      "",
    ]) {
      expect([path, await found(path)]).toEqual([path, "missing"]);
    }
    expect(await found("secret.txt", home)).toBe("missing");
    expect(await resolver.resolveMany([{ originalPath: secret, workspacePath: home }])).toMatchObject([
      { status: "missing" },
    ]);
  });

  test("is the document itself, not its copy, where the user attached it or the agent made it", async () => {
    const [made, shown, catalogue] = ["made.docx", "shown.xlsx", "catalogue.pdf"].map((name) =>
      file(home, "Desktop", name),
    ) as [string, string, string];
    const attached = { id: "a", name: "", mode: "reference", kind: "file" } as const;
    await attachments.materializeFiles("c", [
      { ...attached, filePath: catalogue },
      { ...attached, kind: "directory", filePath: dirname(catalogue) },
    ]);
    await capture(made);
    const reference = {
      source: "tool-output",
      refId: "call",
      refKind: "present",
      staysInPlace: true,
    } as const;
    await snapshots.captureMany(
      "c",
      [made, shown].map((rawPath) => ({ rawPath, ...reference })),
    );
    for (const path of [made, shown, catalogue]) expect(await found(path)).toBe(path);
    expect(await resolve(made)).toMatchObject({ path: made, isFromSnapshot: false });
    expect(await resolve(dirname(made))).toMatchObject({ isDirectory: true });
    rmSync(dirname(made), { recursive: true, maxRetries: 5 });
    expect(await resolve(made)).toMatchObject({ isFromSnapshot: true });
    expect(await found(shown)).toBe("skipped");
  });

  test("travels with a shared conversation when it is a tool's picture, without another copy of it", async () => {
    const picture = file(outputs, "pictures", "a.png");
    await capture(picture, file(outputs, "attachments", "b.png"));
    expect(Object.values(entries())).toMatchObject([{ snapshotRelPath: "pictures/a.png" }]);
    expect(readdirSync(outputs).sort()).toEqual(["attachments", "manifest.json", "pictures"]);
  });

  test("gets its answer at its own place among many", async () => {
    const paths = Array.from({ length: 256 }, (_, number) => `${number}.txt`);
    file(workspace, "7.txt");
    const sources = await resolver.resolveMany(
      paths.map((originalPath) => ({ conversationId: "c", originalPath, workspacePath: workspace })),
    );
    expect(sources.map((source) => basename("path" in source ? source.path : ""))).toEqual(
      paths.map((path) => (path === "7.txt" ? path : "")),
    );
  });
});

describe("copies of files", () => {
  test("are made of regular files outside the outputs folder, and of nothing else", async () => {
    const report = file(workspace, "report.pdf");
    const attachment = file(outputs, "attachments", "a.png");
    const made = await capture("report.pdf", "", join(home, "gone"), workspace, attachment, report);
    expect(made).toMatchObject([null, null, null, null, null, { originalPath: report, refId: "call" }]);
    expect(Object.keys(entries())).toEqual([report]);
  });

  test("that were unfinished when the program was ended are gone at the next start, and no other", async () => {
    const unfinished = file(join(home, "data", "conversations", "unfinished copies"), "film.mp4.tmp");
    snapshots.sweep();
    const [entry] = await capture(file(workspace, "film.mp4"));
    expect(existsSync(join(outputs, entry?.snapshotRelPath ?? ""))).toBe(true);
    expect(existsSync(unfinished)).toBe(false);
  });

  test("do not bring back a conversation that was deleted while they were made", async () => {
    const capturing = capture(file(workspace, "film.mp4"));
    folders.deleted.add("c");
    await capturing;
    expect(existsSync(dirname(outputs))).toBe(false);
  });

  test("are never made of protected files, whoever names them", async () => {
    const login = file(home, ".docker", "config.json");
    symlinkSync(login, join(workspace, "login.txt"));
    expect(await capture(login, "~/.docker/config.json", join(workspace, "login.txt"))).toEqual([
      null,
      null,
      null,
    ]);
  });

  test("do not replace each other, though the paths have one hash and the captures come at once", async () => {
    const alike = [file(workspace, "b9", "report.pdf"), file(workspace, "aZ", "report.pdf")];
    for (let time = 0; time < 2; time++) await Promise.all(alike.map((path) => capture(path)));
    rmSync(workspace, { recursive: true, maxRetries: 5 });
    for (const path of alike) {
      expect(readFileSync(join(outputs, entries()[path]?.snapshotRelPath ?? ""), "utf8")).toBe(path);
    }
  });

  test.each(["{", "[]", '{"version":2,"entries":{"/a":{}}}'])(
    "a damaged manifest (%s) is kept",
    async (text) => {
      mkdirSync(outputs, { recursive: true });
      writeFileSync(join(outputs, "manifest.json"), text);
      const report = file(workspace, "report.pdf");
      await capture(report);
      expect(Object.keys(entries())).toEqual([report]);
      const copy = readdirSync(outputs).find((name) => name.startsWith("manifest.json.damaged"));
      expect(readFileSync(join(outputs, copy ?? ""), "utf8")).toBe(text);
    },
  );

  test("a manifest that cannot be read now is not replaced", async () => {
    mkdirSync(join(outputs, "manifest.json"), { recursive: true });
    await expect(capture(file(workspace, "report.pdf"))).rejects.toThrow("EISDIR");
  });

  test("of a shared conversation are put where its messages name them", async () => {
    const data = Buffer.from("text").toString("base64");
    const shared = (basename: string, originalPath: string, content?: string) => ({
      basename,
      originalPath,
      sizeBytes: 4,
      data: content,
    });
    const result = await snapshots.installShared("c", [
      shared("../../12:30?.txt", "~/Documents/a.txt", data),
      shared("..", "~/b.txt", data),
      shared("c.txt", "c.txt", data),
      shared("d.txt", "~/d.txt"),
    ]);
    expect(result).toEqual({ installed: 1, skipped: 3 });
    const key = join(home, "Documents", "a.txt");
    expect(entries()).toMatchObject({
      [key]: {
        basename: "12:30?.txt",
        snapshotRelPath: expect.stringMatching(/\/12_30_\.txt$/),
        refId: "shared-import",
        refKind: "shared",
      },
    });
    const source = await resolve("~/Documents/a.txt");
    expect(source).toMatchObject({ status: "available", isFromSnapshot: true });
    expect(existsSync(join(outputs, "12:30?.txt"))).toBe(false);
  });
});

describe("attachments", () => {
  const png = (id: string, content = id) => ({
    id,
    mediaType: "image/png",
    data: Buffer.from(content).toString("base64"),
  });

  test("images are stored under safe names of their own, and read back", async () => {
    const images = [png("a/b c"), png("", "first"), png("", "second"), { ...png("x"), mediaType: "image/x" }];
    const stored = await attachments.materialize("c", images);
    expect(stored.map(({ data }) => data)).toEqual(images.map(({ data }) => data));
    const [safe, first, second, unknown] = stored.map(({ filePath }) => filePath);
    expect(safe).toBe(join(outputs, "attachments", "a_b_c.png"));
    const [named] = await attachments.materialize("c", [{ ...png("my5ez"), name: "询盘 (1).PNG" }]);
    expect(named?.filePath).toBe(join(outputs, "attachments", "my5ez-询盘 (1).png"));
    expect(first).not.toBe(second);
    expect(unknown).toBeUndefined();
    const paths = [first, second, join(home, "other.png")].map(String);
    expect((await attachments.hydrate("c", paths)).map(({ data }) => data)).toEqual([
      images[1]?.data,
      images[2]?.data,
      null,
    ]);
    const again = { ...png("new", ""), filePath: safe, reuseFilePath: true };
    expect(await attachments.materialize("c", [again])).toEqual([
      { id: "new", mediaType: "image/png", data: images[0]?.data, filePath: safe },
    ]);
  });

  test("that come late do not bring back a deleted conversation, and a new one of its id keeps its own", async () => {
    const late = [
      attachments.materialize("c", [png("a")]),
      attachments.materializeFiles("c", [
        { id: "b", name: "b.txt", mode: "copy", kind: "file", size: 1, data: "YQ==" },
      ]),
    ];
    folders.deleted.add("c");
    await Promise.allSettled(late);
    expect(existsSync(dirname(outputs))).toBe(false);
    const [again] = await attachments.materialize("c", [png("a")]);
    const reference = {
      id: "c",
      name: "work",
      mode: "reference",
      kind: "directory",
      filePath: workspace,
    } as const;
    await attachments.materializeFiles("c", [reference]);
    expect(existsSync(again?.filePath ?? "")).toBe(true);
  });

  test("files are copied up to 5 MiB, and else stay where they are", async () => {
    const [small, large] = [file(workspace, "small: a. "), file(workspace, "large.zip")];
    truncateSync(small, 5 * 1024 * 1024);
    truncateSync(large, 5 * 1024 * 1024 + 1);
    const attached = (id: string, members: object) =>
      ({ id, name: "", mode: "copy", kind: "file", size: 0, ...members }) as const;
    const text = Buffer.from("pasted").toString("base64");
    const files = await attachments.materializeFiles("c", [
      attached("1", { filePath: small }),
      attached("2", { filePath: large }),
      attached("3", { filePath: workspace }),
      attached("4", { name: "pasted-text.txt", data: text }),
      attached("5", { name: " . ", data: text }),
    ]);
    const folder = join(outputs, "attachments");
    expect(files).toMatchObject([
      { mode: "copy", name: "small_ a", filePath: join(folder, "1-small_ a"), size: 5 * 1024 * 1024 },
      { mode: "reference", kind: "file", filePath: large, size: 5 * 1024 * 1024 + 1 },
      { mode: "reference", kind: "directory", filePath: workspace },
      { mode: "copy", filePath: join(folder, "4-pasted-text.txt"), size: 6 },
      { mode: "copy", name: "attachment", filePath: join(folder, "5-attachment") },
    ]);
    expect(files.some((stored) => "data" in stored)).toBe(false);
    await expect(attachments.materializeFiles("c", [attached("6", { name: "n" })])).rejects.toThrow(
      "Attachment n has no path or content",
    );
  });
});
