/*
 * Runs the runtimes and the shell search against real files in a temporary folder that is made
 * anew for each test. Helpers write archives and version files into the resources of an installed
 * build, `start` opens the runtimes over them, and the tests compare the unpacked files,
 * environments, resolved commands and stored settings. The platform is passed in as a value, so
 * the Windows and macOS branches run on other systems too.
 */
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { TextReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { standInProgram } from "../../e2e/support/standInProgram.ts";
import { RuntimeSettings } from "../../runtime/resources/RuntimeSettings.ts";
import { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";
import { openRuntimes } from "./openRuntimes.ts";
import type { Machine } from "./runtimeSpecs.ts";
import { initRuntimeShellPath } from "./shellDiscovery.ts";

let folder: string;
/**
 * This is the folder name for platforms other than macOS. `start("darwin")` looks for
 * `pre-install-mac`, which no test creates.
 */
const source = (name: string) => join(folder, "program", "resources", "pre-install", name);
const unpacked = (...path: string[]) => join(folder, "data", "runtimes", ...path);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tavo-runtimes-"));
});
afterEach(() => rmSync(folder, { recursive: true, maxRetries: 5 }));

/** As one start of an installed build does. */
function start(platform: NodeJS.Platform, env: Machine["env"] = { PATH: "/usr/bin" }) {
  // Each call makes new objects, so two starts have only the files in common, and the environment
  // if the same one is passed to both.
  const program = join(folder, "program");
  return openRuntimes({
    build: { installed: true, program, resources: join(program, "resources") },
    dataDirectory: join(folder, "data"),
    machine: { platform, arch: "x64", env },
    ask: undefined,
    publish: () => {},
  });
}

/**
 * Returns the path, so that a call can stand where a path is expected.
 */
function write(path: string, content: string | Uint8Array = ""): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

/**
 * Each entry contains its own name as text.
 */
async function writeZip(name: string, files: string[]): Promise<void> {
  const zip = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false });
  for (const file of files) await zip.add(file, new TextReader(file));
  write(source(name), await zip.close());
}

/** Its executable and npm come first in it, the bulk last. */
function writeNodeArchive(version: string, content: string): string {
  const tools = ["npm", "npx"].flatMap((name) => [`bin/${name}`, `lib/node_modules/npm/bin/${name}-cli.js`]);
  const files = ["bin/node", ...tools].map((name) => `node/${name}`);
  for (const file of files) write(join(folder, file), content);
  // Random bytes hardly shrink, so the archive stays near 500,000 bytes. Cutting it at 250,000
  // therefore falls within this file, after the executable and npm have been stored whole.
  write(join(folder, "node", "bulk"), randomBytes(500_000));
  // The space and the line break must not become part of the version: the manifest is expected to
  // say "2", not " 2\n".
  write(source("linux-x64.version"), ` ${version}\n`);
  const archive = source("node-v26.0.0-linux-x64.tar.gz");
  // tar stores the files in the order given, which puts `node/bulk` last. `-C` keeps the temporary
  // folder out of their names.
  execFileSync("tar", ["-czf", archive, "-C", folder, ...files, "node/bulk"]);
  return archive;
}

describe.skipIf(process.platform === "win32")("pre-installed runtimes", () => {
  test("are unpacked once for each version, also by two processes at a time", async () => {
    // The two starts share no objects and unpack into the same folder at once, as two processes
    // would. Both must succeed.
    const nodeAfterStart = async () => {
      await Promise.all(
        [start("linux"), start("linux")].map(({ runtimes }) => runtimes.ensurePreinstallRuntime()),
      );
      return readFileSync(unpacked("node", "bin", "node"), "utf8");
    };
    writeNodeArchive("1", "first");
    // Its content is no archive, so the test would fail if a Linux start tried to unpack it.
    write(source("node-v27.0.0-darwin-x64.tar.gz"), "for another system");
    expect(await nodeAfterStart()).toBe("first");
    // The archive is new but its version is still "1", so the first content must stay.
    writeNodeArchive("1", "second");
    expect(await nodeAfterStart()).toBe("first");
    writeNodeArchive("2", "second");
    expect(await nodeAfterStart()).toBe("second");
    expect(JSON.parse(readFileSync(unpacked("manifest.json"), "utf8"))).toMatchObject({
      version: "2",
      runtimes: [{ id: "node", source: "pre-install" }],
    });
    // A blank version must not replace what is already unpacked.
    writeNodeArchive("", "third");
    expect(await nodeAfterStart()).toBe("second");
    expect(await start("linux").commands.resolvePreinstallCommandWithArgs("npx", ["-y"])).toEqual({
      command: unpacked("node", "bin", "node"),
      args: [unpacked("node", "lib", "node_modules", "npm", "bin", "npx-cli.js"), "-y"],
    });
  });

  test.each<[string, () => unknown, RegExp]>([
    [
      "a cut-off archive",
      () => truncateSync(writeNodeArchive("1", "node"), 250_000),
      /failed with exit code/,
    ],
    [
      "a zip entry that climbs out",
      () => writeZip("python-3.12-linux.zip", ["bin/python3", "../../escaped"]),
      /Refusing to write outside runtime root: .*escaped/,
    ],
  ])("%s leaves nothing that is used", async (_, prepare, failure) => {
    // One case prepares its files synchronously and the other returns a promise; `await` takes
    // both.
    await prepare();
    await expect(start("linux").runtimes.ensurePreinstallRuntime()).rejects.toThrow(failure);
    // The same failure that rejects above must leave the commands usable: the environment stays as
    // it was, and "npm" is handed back unchanged.
    const { commands } = start("linux");
    expect(await commands.getPreinstallEnv()).toEqual({ PATH: "/usr/bin" });
    expect(await commands.resolvePreinstallCommandWithArgs("npm", [])).toEqual({ command: "npm", args: [] });
    expect(readdirSync(unpacked())).toEqual([]);
    // Seen from a folder directly below `data/runtimes`, the entry `../../escaped` would land
    // here.
    expect(existsSync(join(folder, "data", "escaped"))).toBe(false);
  });

  test("of an installed build come from its resources alone", async () => {
    // A build that is not installed would accept the first of these folders, as it lies beside the
    // program.
    for (const place of [folder, join(folder, "program")]) write(join(place, "pre-install", "zip.exe"));
    const status = await start("win32").runtimes.ensurePreinstallRuntime();
    expect(status).toMatchObject({ available: false, sourceDir: null, version: "none" });
  });

  test("on Windows stand first on the search path, and answer for the bare names", async () => {
    // One entry uses backslashes, and its parts must still become folders. `npm-cli.js` is left
    // out on purpose for the "npm" case below.
    const node = ["node.exe", "npm.cmd", "npx.cmd", "node_modules\\npm\\bin\\npx-cli.js"];
    await writeZip(
      "node-v26.0.0-win-x64.zip",
      node.map((name) => `node-v26.0.0-win-x64/${name}`),
    );
    // This archive has its files at the top, while Node's has a folder around them. Both must end
    // with the executable directly in the runtime's folder.
    await writeZip("python-3.12.1-embed-amd64.zip", ["python.exe", "Lib/a.py", "DLLs/b.pyd"]);
    write(source("zip.exe"));
    const selfExtractor = source("PortableGit-2.50.0-64-bit.7z.exe");
    // `cut -c3-` drops the first two characters of the second argument, so `-o/x` leads to the
    // folder `/x`.
    standInProgram(
      selfExtractor,
      'cd "$(echo "$2" | cut -c3-)"; mkdir cmd bin; touch cmd/git.exe bin/bash.exe',
    );
    // Only the case differs from the real folder. Windows paths are compared without regard to
    // case, so Python must not be added again and keeps its place after `C:\Windows`.
    const known = unpacked("python").toUpperCase();
    const { commands, runtimes } = start("win32", { PATH: `C:\\Windows;${known}` });

    const env = await commands.getPreinstallEnv();
    // Comparing each spelling with the other shows that `Path` and `PATH` hold the same value.
    expect(env).toEqual({ Path: env.PATH, PATH: env.Path, TAVO_PREINSTALL_RUNTIME: unpacked() });
    expect(env.Path?.split(";").filter((path) => !path.includes("node_modules"))).toEqual([
      ...[unpacked("node"), unpacked("git", "cmd"), unpacked("zip")],
      ...["C:\\Windows", known],
    ]);
    expect(readdirSync(unpacked("python")).sort()).toEqual(["DLLs", "Lib", "python.exe"]);
    expect(await runtimes.getBundledGitBashPath()).toBe(unpacked("git", "bin", "bash.exe"));

    // An existing absolute path wins over the runtime, although its file name is "node".
    const own = write(join(folder, "node"));
    // After the given command come the expected command and the arguments put before the caller's
    // "x".
    for (const [given, ...expected] of [
      ["npx.cmd", unpacked("node", "node.exe"), unpacked("node", "node_modules", "npm", "bin", "npx-cli.js")],
      // The archive lacks its script.
      ["npm", "npm"],
      [' "Git" ', unpacked("git", "cmd", "git.exe")],
      ["python3", unpacked("python", "python.exe")],
      ["C:\\gone\\zip.exe", unpacked("zip", "zip.exe")],
      [own, own],
      ["curl", "curl"],
    ] as [string, ...string[]][]) {
      const { command, args } = await commands.resolvePreinstallCommandWithArgs(given, ["x"]);
      expect([command, ...args]).toEqual([...expected, "x"]);
    }
  });

  test.each([
    { tools: "are there", answer: "exit 0", place: undefined },
    { tools: "are missing", answer: "exit 2", place: "/none" },
  ])("where Apple's developer tools $tools, nothing offers them", async ({ answer, place }) => {
    standInProgram(join(folder, "xcode-select"), answer);
    const env: Machine["env"] = { PATH: `${folder}:/bin` };
    const settings = new RuntimeSettings(new PrivateJsonFile(join(folder, "settings.json")));
    await initRuntimeShellPath(start("darwin", env), settings);
    expect(env.DEVELOPER_DIR).toBe(place);
  });

  test("the search for a bash skips WSL's launcher, keeps a stored one, and leaves the other settings", async () => {
    const settingsFile = write(join(folder, "settings.json"), '{"defaultModel":"kimi"}');
    // Takes full paths of programs and puts their folders on the search path. The settings are
    // opened anew each time, so a stored shell can only come from the file.
    const search = async (...onPath: string[]) => {
      const PATH = onPath.map(dirname).join(";");
      const settings = new RuntimeSettings(new PrivateJsonFile(settingsFile));
      // With `ProgramFiles` set to this folder, `Git/bin/bash.exe` below it is a standard place.
      await initRuntimeShellPath(start("win32", { PATH, ProgramFiles: folder }), settings);
      return JSON.parse(readFileSync(settingsFile, "utf8"));
    };
    const wsl = write(join(folder, "Windows", "System32", "bash.exe"));
    const msys = write(join(folder, "msys", "bash.exe"));
    expect(await search(wsl)).toEqual({ defaultModel: "kimi" });
    expect(await search(wsl, join(folder, "gone", "bash.exe"), msys)).toEqual({
      defaultModel: "kimi",
      shellPath: msys,
    });
    const git = write(join(folder, "Git", "bin", "bash.exe"));
    // The stored bash still exists, so the search ends before it reaches the Git folder. Once that
    // file is deleted, the standard place is used.
    expect((await search()).shellPath).toBe(msys);
    rmSync(msys);
    expect((await search()).shellPath).toBe(git);
    rmSync(git);
    // `bash.cmd` is no match for "bash.exe". With nothing found, the stored path is removed from
    // the file.
    expect(await search(write(join(folder, "node_modules", ".bin", "bash.cmd")))).toEqual({
      defaultModel: "kimi",
    });
    // Only `git.exe` is on the search path here. From its folder `cmd`, the search goes up one
    // level and down into `bin`.
    const elsewhere = write(join(folder, "自己的", "bin", "bash.exe"));
    expect((await search(wsl, write(join(folder, "自己的", "cmd", "git.exe")))).shellPath).toBe(elsewhere);
  });
});
