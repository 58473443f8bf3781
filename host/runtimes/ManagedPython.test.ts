import { execFileSync } from "node:child_process";
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, onTestFinished, test } from "vitest";
import { standInProgram } from "../../e2e/support/standInProgram.ts";
import { lacks } from "../../e2e/support/systemPackages.ts";
import { openRuntimes } from "./openRuntimes.ts";

const PYTHON = "/usr/bin/python3";
const makesEnvironment = (switches = "") => `if [ "$2" = venv ]; then ${PYTHON} -m venv ${switches} "$3"; fi`;

/** A Mac whose user answers `agrees`; its own Python calls itself 3.9 unless `system` names another. */
function mac({ agrees = true, uvScript = makesEnvironment(), system = "" }) {
  const folder = mkdtempSync(join(tmpdir(), "tavo-python-"));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  const tooOld = join(folder, "python3");
  standInProgram(tooOld, `echo '{"path": "${PYTHON}", "version": [3, 9, 6]}'`);
  const uv = standInProgram(join(folder, "pre-install-mac", "uv-darwin-arm64", "uv"), uvScript);
  const pythonVersion = String(execFileSync(PYTHON, ["-V"]))
    .replace("Python", "")
    .trim();
  const [questions, phases]: [string[], string[]] = [[], []];
  const start = () =>
    openRuntimes({
      build: { installed: true, program: folder, resources: folder },
      dataDirectory: folder,
      machine: {
        platform: "darwin",
        arch: "arm64",
        env: { PATH: "/usr/bin:/bin", TAVOAGENT_SYSTEM_PYTHON: system || tooOld },
      },
      ask: async ({ message }) => questions.push(message) > 0 && agrees,
      publish: ({ phase, message }) => phases.push(phase === "error" ? message : phase),
      pythonVersion,
    }).commands;
  const commands = start();
  const resolve = (name: string) => commands.resolvePreinstallCommandWithArgs(name, ["--version"]);
  return {
    start,
    commands,
    resolve,
    uv,
    questions,
    phases,
    pythonVersion,
    root: join(folder, "managed-python"),
  };
}

describe.skipIf(lacks("python3", "python3-venv"))("Python on macOS", () => {
  test("is the system's where that will do", async () => {
    const { resolve, questions } = mac({ system: ` ${PYTHON} ` });
    expect(await resolve("python3.12")).toEqual({ command: realpathSync(PYTHON), args: ["--version"] });
    expect(questions).toEqual([]);
  });

  test("is installed after one question for two callers, and used from then on", async () => {
    const { start, resolve, uv, questions, phases, pythonVersion, root } = mac({});
    const [python, pip] = await Promise.all([resolve("python"), resolve("pip")]);
    expect(String(execFileSync(pip.command, pip.args))).toContain(join(root, "venv"));
    expect(python.command).toBe(pip.command);
    expect(phases).toEqual(["checking", "downloading", "creating-environment", "ready"]);
    expect(uv().slice(1)).toEqual([
      ["--no-config", "python", "install", pythonVersion, "--install-dir", join(root, "python")],
      ["--no-config", "venv", join(root, "venv"), "--python", pythonVersion, "--seed"],
    ]);
    const later = start();
    expect((await later.resolvePreinstallCommandWithArgs("python3", [])).command).toBe(python.command);
    expect(await later.getPreinstallEnv()).toMatchObject({
      PATH: `${join(root, "venv", "bin")}:/usr/bin:/bin`,
      VIRTUAL_ENV: join(root, "venv"),
      TAVO_MANAGED_PYTHON: python.command,
    });
    expect(questions).toHaveLength(1);
  });

  test("is whatever the computer has, without a question, where the program brings nothing to install another", async () => {
    const { resolve, questions, root } = mac({});
    rmSync(join(root, "..", "pre-install-mac", "uv-darwin-arm64"), { recursive: true });
    expect(await resolve("python3")).toEqual({ command: "python3", args: ["--version"] });
    expect(questions).toEqual([]);
  });

  test("is not asked for again after a refusal", async () => {
    const { resolve, questions, phases } = mac({ agrees: false });
    await expect(resolve("pip")).rejects.toThrow("用户取消下载");
    await expect(resolve("python")).rejects.toThrow("本次运行已取消下载");
    expect([questions, phases]).toEqual([[expect.stringContaining("pip")], []]);
  });

  test.each([
    ["uv fails", '[ "$1" = --version ] || { echo no network >&2; exit 2; }', "no network"],
    ["the environment has no pip", makesEnvironment("--without-pip"), "健康检查失败"],
  ])("is left out of every environment, and asked for again, when %s", async (_, uvScript, failure) => {
    const { commands, resolve, questions, phases } = mac({ uvScript });
    for (const _try of [1, 2]) await expect(resolve("python")).rejects.toThrow(failure);
    expect(questions).toHaveLength(2);
    expect(phases.at(-1)).toMatch(new RegExp(`^Python 运行环境安装失败：.*${failure}`));
    expect(await commands.getPreinstallEnv({ PATH: "/bin" })).toEqual({ PATH: "/bin" });
  });
});
