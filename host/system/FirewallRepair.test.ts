import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, onTestFinished, test } from "vitest";
import { standInProgram } from "../../e2e/support/standInProgram.ts";
import { windowsProgram } from "../../shared/windowsProgram.ts";
import { FirewallRepair } from "./FirewallRepair.ts";

function windowsWith(netshScript: string, powerShellScript = "") {
  const SystemRoot = mkdtempSync(join(tmpdir(), "tavo-windows-"));
  onTestFinished(() => rmSync(SystemRoot, { recursive: true, maxRetries: 5 }));
  const netshPath = windowsProgram({ SystemRoot }, "netsh.exe");
  const powerShellPath = windowsProgram({ SystemRoot }, "WindowsPowerShell", "v1.0", "powershell.exe");
  return {
    netshPath,
    powerShellPath,
    netsh: standInProgram(netshPath, netshScript),
    powerShell: standInProgram(powerShellPath, powerShellScript),
    repair: (platform: NodeJS.Platform = "win32") =>
      new FirewallRepair(21777, platform, { SystemRoot }).repairBackendFirewall(),
  };
}

const rule = (verb: string, way: string) => [
  "advfirewall",
  "firewall",
  verb,
  "rule",
  `name=TavoAgent Local Backend 21777 ${way}`,
];
const loopbackOnly = ["localip=127.0.0.1", "remoteip=127.0.0.1", "profile=any"];
const addInbound = [
  ...rule("add", "Inbound"),
  "dir=in",
  "action=allow",
  "protocol=TCP",
  "localport=21777",
  ...loopbackOnly,
];
const addOutbound = [
  ...rule("add", "Outbound"),
  "dir=out",
  "action=allow",
  "protocol=TCP",
  "remoteport=21777",
  ...loopbackOnly,
];

describe.skipIf(process.platform === "win32")("the firewall's repair", () => {
  test("tries nothing on another system", async () => {
    const { repair, netsh } = windowsWith("");
    expect(await repair("darwin")).toMatchObject({
      ok: false,
      platform: "darwin",
      attempted: false,
      elevated: false,
    });
    expect(netsh()).toEqual([]);
  });

  test("adds the missing rule directly where it may", async () => {
    const { repair, netsh, powerShell } = windowsWith('case "$3 $5" in show*Outbound) exit 1;; esac');
    expect(await repair()).toEqual({
      ok: true,
      platform: "win32",
      attempted: true,
      elevated: false,
      message: "已添加或确认 TavoAgent 21777 本机服务防火墙规则。",
    });
    expect(netsh()).toEqual([rule("show", "Inbound"), rule("show", "Outbound"), addOutbound]);
    expect(powerShell()).toEqual([]);
  });

  test("asks for an administrator's rights where it may not, and names its programs by their full paths", async () => {
    const { repair, netsh, netshPath, powerShell, powerShellPath } = windowsWith("exit 1");
    expect(await repair()).toMatchObject({ ok: true, elevated: true });
    expect(netsh()).toEqual([rule("show", "Inbound"), addInbound]);
    const call = (args: string[]) => `& ''${[netshPath, ...args].join("'' ''")}''`;
    const step = (way: string, add: string[]) =>
      `${call(rule("show", way))} | Out-Null; if ($LASTEXITCODE -ne 0) { ${call(add)}; if ($LASTEXITCODE -ne 0) { exit $LASTEXITCODE } }`;
    const command = `$ErrorActionPreference = 'Stop'; $process = Start-Process -FilePath '${powerShellPath}' -ArgumentList '-NoProfile','-ExecutionPolicy','Bypass','-Command','${step("Inbound", addInbound)}; ${step("Outbound", addOutbound)}' -Verb RunAs -WindowStyle Hidden -Wait -PassThru; exit $process.ExitCode`;
    expect(powerShell()).toEqual([["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command", command]]);
  });

  test("tells why when the user refuses", async () => {
    const { repair } = windowsWith("exit 1", "echo 'The operation was canceled by the user.' >&2; exit 1");
    expect(await repair()).toMatchObject({
      ok: false,
      attempted: true,
      elevated: true,
      error: "The operation was canceled by the user.",
    });
  });
});
