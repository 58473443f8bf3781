import { spawnSync } from "node:child_process";
import {
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { stripTypeScriptTypes } from "node:module";
import { dirname, join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";
import { queryNoticeAudit } from "../../shared/api/notices.ts";
import { checkForUpdates, downloadUpdate, relaunchIntoUpdate } from "../../shared/api/update.ts";
import type { MainWindowBridge, RuntimeConfiguration } from "../../shared/bridge.ts";
import { scriptsOf } from "../skills/support/scriptsOf.ts";
import { HeadlessAgent } from "../subagents/support/HeadlessAgent.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { GENERAL_TOOLS, offeredTools, WINDOW_TOOLS } from "../support/agentTools.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { lacks } from "../support/systemPackages.ts";
import { reload, TestHost, until } from "../support/TestHost.ts";
import { turnOf } from "../tools/support/toolCalls.ts";
import { ARCHIVE, DESCRIPTION, TestFeed } from "./support/TestFeed.ts";
import { run, TestPackage } from "./support/TestPackage.ts";

describe.skipIf(process.platform !== "linux" || lacks("python3", "openssl"))("a package", () => {
  let made: TestPackage;
  let archive: Buffer;
  let model: ModelServer;
  let feed: TestFeed;
  let host: TestHost | undefined;
  /** A search path with what the system itself brings, and no Node. */
  let PATH: string;

  beforeAll(async () => {
    [made, model, feed] = await Promise.all([TestPackage.make(), ModelServer.start(), TestFeed.start()]);
    archive = readFileSync(String(globSync(join(made.feedFolder, "*.tar.gz"))[0]));
    PATH = join(made.folder, "system");
    mkdirSync(PATH);
    for (const name of readdirSync("/usr/bin").filter((name) => !/^(node|nodejs|npm|npx)$/.test(name))) {
      symlinkSync(join("/usr/bin", name), join(PATH, name));
    }
  });
  afterEach(() => host?.dispose());
  afterAll(async () => {
    await model.stop();
    feed.stop();
    made.remove();
  });

  const ownFeed = () => ({ updateKey: feed.publicKey, services: { updates: feed.address } });

  /** Sends half the archive, and the rest when the returned function is called. */
  function stallDownload(): () => void {
    const goOn = Promise.withResolvers<void>();
    const half = Math.floor(archive.length / 2);
    feed.files.set(ARCHIVE, async (response) => {
      response.write(archive.subarray(0, half));
      // Progress is told as bytes arrive.
      let sent = half;
      const trickle = setInterval(() => response.write(archive.subarray(sent, ++sent)), 250);
      response.once("close", () => clearInterval(trickle));
      await goOn.promise;
      clearInterval(trickle);
      response.end(archive.subarray(sent));
    });
    return goOn.resolve;
  }

  test("OpenSSL accepts its feed's signature, and it holds neither tests nor the pages' libraries", async () => {
    const description = join(made.feedFolder, DESCRIPTION);
    const check = ["-verify", "-rawin", "-inkey", made.keyFile, "-in", description];
    const { stdout } = await run("openssl", ["pkeyutl", ...check, "-sigfile", `${description}.sig`]);
    expect(stdout).toContain("Signature Verified Successfully");
    const cwd = join(made.folder, "TavoAgent", "versions", made.version);
    expect(globSync(["host/**/*.test.ts", "node_modules/{mermaid,vitest}"], { cwd })).toEqual([]);
    expect(readFileSync(join(cwd, "build.json"), "utf8")).not.toContain("PRIVATE");

    // Much of the host is read late, so a start alone would not miss a library.
    const script = librariesImportedIn(cwd)
      .map((name) => `await import("${name}");`)
      .join("");
    expect(script).toContain("sharp");
    await run(join(cwd, "bin", "node"), ["--input-type=module", "-e", script], { cwd });

    // Those that only the agent's scripts use, as its skills name them.
    const skills = globSync(join(cwd, "resources/builtin-skills/*/SKILL.md")).map((path) =>
      readFileSync(path, "utf8"),
    );
    const named = Array.from(skills.join().matchAll(/(?:from |require\()"([^"]+)"/g), ([, name]) => name);
    expect(named).toContain("tavo/workbook");
    const input = named.map((name) => `await import("${name}");`).join("");
    const command = join(cwd, "host/skills/commands/scriptCommand.ts");
    expect(String(spawnSync(join(cwd, "bin/node"), [command], { input }).stderr)).toBe("");
  });

  test("works for an editor without a window, with the tools of its edition", async () => {
    const { launcher } = await made.installOlder({ edition: "domestic_trade" });
    const home = mkdtempSync(join(made.folder, "home-"));
    const env = {
      PATH,
      TAVOAGENT_ACP_PROVIDER: "openai",
      TAVOAGENT_ACP_MODEL: "scripted",
      TAVOAGENT_ACP_API_FORMAT: "openai-compatible",
      TAVOAGENT_ACP_BASE_URL: `${model.url}/v1`,
      TAVOAGENT_ACP_API_KEY: "sk-headless",
    };
    const agent = await HeadlessAgent.start({ transport: "stdio", home, env, launcher });
    const editor = await agent.connect();
    model.play(["Many things."]);
    expect(await editor.prompt(await editor.open(home), "What can you do?")).toBe("end_turn");
    expect(offeredTools(model)).toEqual([...GENERAL_TOOLS, "skill_propose"].sort());
    agent.process.stdin.end();
    expect(await agent.ended).toBe(0);
  });

  test("whatever fails or stands still without a word is found in the day's log, with its place", async () => {
    const faults = join(made.folder, "faults.cjs");
    writeFileSync(
      faults,
      `process.on("SIGUSR2", function brokenListener() {
           setTimeout(() => { const end = Date.now() + 900; while (Date.now() < end); });
           throw new Error("A listener of the host");
         });`,
    );
    const { launcher } = await made.installOlder();
    host = await TestHost.start({
      launcher,
      window: "headless",
      env: { NODE_OPTIONS: `--require ${faults}` },
    });
    const page = await host.page();
    await page.evaluate(() => {
      setTimeout(function brokenView() {
        throw new Error("A view of the page");
      });
      Promise.reject(new Error("A promise of the page"));
    });
    process.kill(host.pid, "SIGUSR2");
    const { dataDirectory } = host;
    const log = () =>
      String(globSync(join(dataDirectory, "logs", "*.log")).map((file) => readFileSync(file, "utf8")));
    await expect.poll(log).toMatch(/Error: A listener of the host\n\s+at .*brokenListener .*faults\.cjs:3/);
    await expect
      .poll(log)
      .toMatch(/\[standstill\] Nothing else ran for \d+ ms, \d+ ms of them at work; begun last: \w/);
    await expect.poll(log).toMatch(/Error: A view of the page\\n\s+at brokenView/);
    await expect.poll(log).toContain("Error: A promise of the page");
    // It goes on all the same.
    expect((await host.fetch("/health")).status).toBe(200);
  });

  test("fetches its next version while the user works, and restarts into it with its edition and conversations", async () => {
    const { launcher, program } = await made.installOlder({ edition: "domestic_trade", ...ownFeed() });
    const { releaseNotes } = JSON.parse(readFileSync(join(made.feedFolder, DESCRIPTION), "utf8"));
    feed.offer(made.version, archive, { releaseNotes });
    const finishDownload = stallDownload();
    const first = await TestHost.start({
      launcher,
      window: "headless",
      env: { PATH, ...answeredBy(model) },
    });
    host = first;
    let page = await first.page();
    const button = (name: string) => page.getByRole("button", { name, exact: true });

    await page.locator("[data-brand-badge]").getByText("50%").waitFor();
    await connectModel(page);
    model.play(["Here is your quotation."]);
    await page.locator(".composer-editor").fill("Quote 500 lamps");
    await page.locator(".composer-editor").press("Enter");
    await page.getByText("Here is your quotation.").waitFor();
    // This edition trades at home.
    expect(offeredTools(model)).toEqual([...GENERAL_TOOLS, ...WINDOW_TOOLS].sort());

    await button("Settings").first().click();
    await button("About").click();
    const panel = page.getByRole("region", { name: "New version available" });
    await panel.getByText("Follow-up mails quote the last reply").waitFor();
    expect(await panel.getByRole("progressbar").getAttribute("aria-valuenow")).toBe("50");
    expect(await accessibilityFaults(page)).toEqual([]);
    finishDownload();
    await panel.getByRole("button", { name: "Restart to install" }).waitFor();

    // Neither the end of the download nor a check that fails later takes anything away.
    feed.files.delete(DESCRIPTION);
    expect(await first.call(checkForUpdates, {})).toMatchObject({ error: { code: "UPDATE_CHECK_ERROR" } });
    await panel.getByText("Follow-up mails quote the last reply").waitFor();
    await button("Close").first().click();
    expect(await first.call(queryNoticeAudit, {})).toMatchObject({ data: [{ type: "update_available" }] });

    // Nor does a page that is loaded anew.
    await reload(page);
    first.expectNewWindow();
    const { ended } = first;
    await page.locator("button[data-brand-badge]").click({ noWaitAfter: true });
    expect(await ended).toBe(0);
    await until(() => existsSync(join(first.dataDirectory, "window", "DevToolsActivePort")));
    page = await first.page();
    try {
      await page.getByRole("navigation").getByRole("button", { name: "Quote 500 lamps" }).click();
      await page.getByText("Here is your quotation.").waitFor();
      expect(await askRunning(page)).toEqual({ version: made.version, edition: "domestic_trade" });
      expect(readdirSync(join(program, "versions"))).toEqual(["1.0.0", made.version]);
    } finally {
      await quitFromWindow(page);
    }
  });

  test("killed in the download, the unpacking or the quit, it starts a whole version, and clears up", async () => {
    const { launcher, program } = await made.installOlder(ownFeed());
    const incoming = (pattern: string) => globSync(`versions/.incoming-*/${pattern}`, { cwd: program });
    const restart = async () => {
      const started = await TestHost.start({ launcher, home: host?.home, env: { PATH } });
      host = started;
      const check = await started.call(checkForUpdates, {});
      return { started, version: check.success && check.data.currentVersion };
    };

    feed.offer(made.version, archive);
    stallDownload();
    let { started, version } = await restart();
    expect(await started.call(relaunchIntoUpdate, {})).toMatchObject({
      status: 500,
      error: { code: "UPDATE_DOWNLOAD_ERROR" },
    });
    await until(() => incoming("*.gz").length > 0);
    await started.kill();

    feed.offer(made.version, archive);
    ({ started, version } = await restart());
    expect(version).toBe("1.0.0");
    await until(() => incoming("unpacked/*").length > 0);
    await started.kill();
    // Its tar outlives it.
    await until(() => !someProcessNames(join(program, "versions", ".incoming")));

    ({ started, version } = await restart());
    expect(version).toBe("1.0.0");
    expect(await started.call(downloadUpdate, {})).toMatchObject({ data: { ok: true } });
    expect(readdirSync(join(program, "versions"))).toEqual(["1.0.0", made.version]);
    void started.quit();
    await setImmediate();
    await started.kill();

    expect(["1.0.0", made.version]).toContain((await restart()).version);
  });

  test("what the agent copies from its skills makes Word documents and PDFs, with nothing else on the computer but a browser", async () => {
    const { launcher } = await made.installOlder();
    const tools = join(made.folder, "tools");
    mkdirSync(tools);
    // What a Linux browser itself starts with.
    for (const name of ["cat", "dirname", "grep", "ls", "mkdir", "readlink", "sed", "uname"])
      symlinkSync(join("/usr/bin", name), join(tools, name));
    host = await TestHost.start({
      launcher,
      env: { PATH: tools, TAVOAGENT_BROWSER: String(findBrowser()) },
    });
    const chat = new ChatClient(host, model);
    const run = async (command: string) => (await turnOf(chat, model, ["bash", { command }]))[0]?.text;
    const read = async (path: string) => (await turnOf(chat, model, ["read", { path }]))[0]?.text;
    const [write = "", change = ""] = scriptsOf("docx");
    const [print = "", fill = "", work = ""] = scriptsOf("pdf");
    await run(`"$TAVO_NODE" "$TAVO_SCRIPT" <<'END'
      import { Document, Footer, Packer, Paragraph } from "docx";
      import { PDFDocument } from "@cantoo/pdf-lib";
      import { writeFileSync } from "node:fs";
      import sharp from "sharp";
      const footers = { default: new Footer({ children: [new Paragraph("Harbour Road 8")] }) };
      writeFileSync("信头.docx", await Packer.toBuffer(new Document({ sections: [{ footers, children: [] }] })));
      const photo = sharp({ create: { width: 3000, height: 2000, channels: 3, background: "orange" } });
      await photo.clone().withMetadata({ orientation: 6 }).toFile("panel.jpg");
      await photo.toFile("公章.png");
      const form = await PDFDocument.create();
      form.getForm().createTextField("consignee").addToPage(form.addPage());
      form.getForm().createCheckBox("agree").addToPage(form.getPage(0));
      writeFileSync("表单.pdf", await form.save());
END`);

    expect(await run(write)).toBe("报价函-Lumo.docx");
    expect(await read("报价函-Lumo.docx")).toMatch(
      /^报价函\n.*\n LED 面板灯\t500\t8\.60\n.*Harbour Road 8$/s,
    );
    await run(`"$TAVO_NODE" "$TAVO_CONVERT" - 发票模板.docx <<'END'
<p>To: <b>Lumo</b> GmbH</p><table><tr><td>LED 面板灯<td>500<td>8.60<td>4300.00</table>
END`);
    await run(change);
    expect(await read("发票-Arte.docx")).toBe(
      "To: Arte SRL\n筒灯\t200\t3.10\t620.00\n轨道灯\t100\t12.40\t1240.00",
    );

    const toPdf = (source: string, target = "") => run(`"$TAVO_NODE" "$TAVO_CONVERT" ${source} ${target}`);
    expect(await toPdf("报价函-Lumo.docx", "报价.pdf")).toBe("报价.pdf (pages: 1)");
    expect(await read("报价.pdf")).toMatch(/感谢贵司询价.*500\s+8\.60.*Harbour Road 8/s);
    await run(print);
    expect(await read("发票-Müller.pdf")).toMatch(/Müller & Söhne, Łódź.*4\.300,00/s);
    const [, picture = ""] = (await toPdf("发票-Müller.pdf"))?.split("\n") ?? [];
    expect(readFileSync(picture).length).toBeGreaterThan(10_000);

    await run(fill.replace("& Söhne", "& Łódź, 宁波"));
    expect(await run('"$TAVO_NODE" "$TAVO_FILL_FORM" 表单-Müller.pdf')).toBe(
      '"consignee": "Müller & Łódź, 宁波"\n"agree": true',
    );
    await toPdf("发票-Arte.docx", "条款.pdf");
    expect(await run(work)).toBe("(no output)");
    expect(await read("报价-Müller.pdf")).toMatch(/password/i);
  });

  test("the agent's npm and browser are those of the package, and a plain quit installs from the script's own feed", async () => {
    const { launcher, program, running } = await made.installOlder();
    const node = join(made.folder, "node-v26");
    const npm = dirname(dirname(realpathSync((await run("sh", ["-c", "command -v npm"])).stdout.trim())));
    mkdirSync(join(node, "bin"), { recursive: true });
    mkdirSync(join(node, "lib", "node_modules"), { recursive: true });
    // No link: others that link the same file change its time, and `tar` refuses a file that changes.
    await run("cp", [join(running, "bin", "node"), join(node, "bin")]);
    await run("cp", ["-rL", npm, join(node, "lib", "node_modules", "npm")]);
    for (const name of ["npm", "npx"]) {
      symlinkSync(`../lib/node_modules/npm/bin/${name}-cli.js`, join(node, "bin", name));
    }
    const packed = join(running, "resources", "pre-install", `node-v26.0.0-linux-${process.arch}.tar.gz`);
    await run("tar", ["-I", "gzip -1", "-cf", packed, "-C", made.folder, "node-v26"]);

    host = await TestHost.start({ launcher, env: { PATH, TAVOAGENT_AGENT_BROWSER: "" } });
    const runtimes = join(host.dataDirectory, "runtimes");
    await until(() => existsSync(join(runtimes, "manifest.json")));
    const command = "command -v npm && npm --version";
    const [result, page] = await turnOf(
      new ChatClient(host, model),
      model,
      ["bash", { command }],
      ["browser_action", { action: "open", url: "about:blank" }],
    );
    expect(page?.text).toContain('success\\": true');
    expect(readdirSync(join(running, "resources", "agent-browser"))).toHaveLength(1);
    const { version } = JSON.parse(readFileSync(join(npm, "package.json"), "utf8"));
    expect(result?.text).toContain(`${join(runtimes, "node", "bin", "npm")}\n${version}`);

    expect(await host.call(checkForUpdates, {})).toMatchObject({
      data: { hasUpdate: true, latestVersion: made.version },
    });
    expect(await host.call(downloadUpdate, {})).toMatchObject({ data: { ok: true } });
    await host.quit();
    expect(readFileSync(join(program, "current"), "utf8").trim()).toBe(made.version);
  });
});

function librariesImportedIn(cwd: string): string[] {
  const { dependencies, devDependencies } = JSON.parse(readFileSync("package.json", "utf8"));
  const libraries = Object.keys({ ...dependencies, ...devDependencies });
  const imported = globSync("{host,runtime,desktop,shared}/**/*.ts", { cwd }).flatMap((path) => {
    const code = stripTypeScriptTypes(readFileSync(join(cwd, path), "utf8"));
    return [...code.matchAll(/(?:from |import\()"([^"]+)"/g)].map(([, name]) => String(name));
  });
  return [...new Set(imported)].filter((name) => libraries.some((each) => `${name}/`.startsWith(`${each}/`)));
}

function someProcessNames(path: string): boolean {
  return globSync("/proc/[0-9]*/cmdline").some((file) => {
    try {
      return readFileSync(file, "utf8").includes(path);
    } catch {
      return false;
    }
  });
}

function askRunning(page: Page) {
  return page.evaluate(async () => {
    const { apiBase, apiToken, businessEdition } = Reflect.get(
      window,
      "__TAVOAGENT_CONFIG__",
    ) as RuntimeConfiguration;
    const answer = await fetch(`${apiBase}/update/check`, { headers: { "x-tavoagent-token": apiToken } });
    return { version: (await answer.json()).data.currentVersion, edition: businessEdition };
  });
}

/** For a host that is no child of the test. */
async function quitFromWindow(page: Page): Promise<void> {
  const apiBase = await page.evaluate(() => {
    setTimeout((globalThis as unknown as MainWindowBridge).__TAVOAGENT_BACKEND__.appExit);
    return (Reflect.get(window, "__TAVOAGENT_CONFIG__") as RuntimeConfiguration).apiBase;
  });
  await until(() =>
    fetch(`${apiBase}/health`).then(
      () => false,
      () => true,
    ),
  );
}
