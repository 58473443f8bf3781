import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { promisify } from "node:util";

export const run = promisify(execFile);

const root = join(import.meta.dirname, "..", "..", "..");
const readJson = (path: string) => JSON.parse(readFileSync(path, "utf8"));

export const RELEASE_NOTES = `## 报价与开发信
- **报价单** now keeps the customer's own currency and Incoterms
- Follow-up mails quote the last reply
- Large customer lists open twice as fast`;

/** The program as `npm run package` writes it, with its feed on a plain web server. Making it takes a while. */
export class TestPackage {
  readonly folder = mkdtempSync(join(tmpdir(), "tavo-package-"));
  readonly version: string = readJson(join(root, "package.json")).version;
  readonly feedFolder = join(this.folder, "feed");
  readonly keyFile = join(this.folder, "key.pem");
  feedAddress = "";
  #server: ChildProcess | undefined;
  #copies = 0;

  static async make(pages = process.env.TAVO_TEST_PAGES): Promise<TestPackage> {
    const made = new TestPackage();
    const { folder, feedFolder, keyFile } = made;
    const serve = ["-u", "-m", "http.server", "0", "--bind", "127.0.0.1", "--directory", feedFolder];
    made.#server = spawn("/usr/bin/python3", serve, { stdio: ["ignore", "pipe", "ignore"] });
    const greeting = String(await once(made.#server.stdout as Readable, "data"));
    made.feedAddress = `http://127.0.0.1:${/port (\d+)/.exec(greeting)?.[1]}`;
    await run("openssl", ["genpkey", "-algorithm", "ed25519", "-out", keyFile]);
    writeFileSync(join(folder, "notes.md"), RELEASE_NOTES);
    mkdirSync(join(folder, "runtimes"));
    writeFileSync(join(folder, "runtimes", `${process.platform}-${process.arch}.version`), "2027.1\n");
    await run(process.execPath, [
      join(root, "scripts", "package.mjs"),
      ...[`--out=${folder}`, `--pages=${pages}`, `--pre-install=${join(folder, "runtimes")}`, "--for-tests"],
      ...[`--feed=${made.feedAddress}`, `--key=${keyFile}`, `--notes=${join(folder, "notes.md")}`],
    ]);
    return made;
  }

  /** A copy by hard links that takes itself for version 1.0.0; `stamp` holds over its `build.json`. */
  async installOlder(stamp: object = {}) {
    const program = join(this.folder, `外贸 软件 ${++this.#copies}`);
    await run("cp", ["-al", join(this.folder, "TavoAgent"), program]);
    const running = join(program, "versions", "1.0.0");
    renameSync(join(program, "versions", this.version), running);
    const replace = (path: string, text: string) => {
      rmSync(path);
      writeFileSync(path, text);
    };
    const change = (path: string, members: object) =>
      replace(path, JSON.stringify({ ...readJson(path), ...members }));
    change(join(running, "package.json"), { version: "1.0.0" });
    change(join(running, "build.json"), stamp);
    replace(join(program, "current"), "1.0.0\n");
    return { program, running, launcher: join(program, "tavoagent") };
  }

  remove(): void {
    this.#server?.kill();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
