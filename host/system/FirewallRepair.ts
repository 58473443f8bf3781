import { type Environment, runProcess } from "../../desktop/system/runProcess.ts";
import type { FirewallRepairResult } from "../../shared/bridge.ts";
import { windowsProgram } from "../../shared/windowsProgram.ts";

type Direction = "in" | "out";

const DIRECT_LIMIT_MS = 20_000;
/** How long the user has to answer when Windows asks him for administrator rights. */
const ELEVATED_LIMIT_MS = 120_000;
const powerShellSwitches = ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command"];

/** Quotes a text for PowerShell, which takes typographic single quotes for quotes as well. */
function psQuote(text: string): string {
  return `'${text.replace(/['\u2018-\u201b]/g, "$&$&")}'`;
}

const showRuleArgs = (name: string) => ["advfirewall", "firewall", "show", "rule", `name=${name}`];

/** Adds rules to the Windows firewall, for when it keeps the page from reaching the local API. */
export class FirewallRepair {
  readonly #port: number;
  readonly #platform: NodeJS.Platform;
  readonly #netsh: string;
  readonly #powerShell: string;
  readonly #rules: [name: string, direction: Direction][];

  constructor(port: number, platform = process.platform, env: Environment = process.env) {
    this.#port = port;
    this.#platform = platform;
    this.#netsh = windowsProgram(env, "netsh.exe");
    this.#powerShell = windowsProgram(env, "WindowsPowerShell", "v1.0", "powershell.exe");
    this.#rules = [
      [`TavoAgent Local Backend ${port} Inbound`, "in"],
      [`TavoAgent Local Backend ${port} Outbound`, "out"],
    ];
  }

  /** Never fails: the result says what happened. */
  async repairBackendFirewall(): Promise<FirewallRepairResult> {
    const platform = this.#platform;
    if (platform !== "win32") {
      const message = "当前系统不是 Windows，未尝试添加 Windows 防火墙规则。";
      return { ok: false, platform, attempted: false, elevated: false, message };
    }
    const tried = { platform, attempted: true };
    const rules = `TavoAgent ${this.#port} 本机服务防火墙规则。`;
    let directFailure: Error;
    try {
      await this.#addFirewallRulesDirect();
      return { ...tried, ok: true, elevated: false, message: `已添加或确认 ${rules}` };
    } catch (error) {
      directFailure = error as Error;
    }
    try {
      await this.#addFirewallRulesElevated();
      return { ...tried, ok: true, elevated: true, message: `已通过管理员权限添加 ${rules}` };
    } catch (failure) {
      const error = (failure as Error).message || directFailure.message || String(failure);
      return { ...tried, ok: false, elevated: true, message: "无法自动添加 Windows 防火墙规则。", error };
    }
  }

  async #addFirewallRulesDirect(): Promise<void> {
    for (const [name, direction] of this.#rules) {
      if (await this.#firewallRuleExists(name)) continue;
      await runProcess(this.#netsh, this.#firewallRuleArgs(name, direction), { timeoutMs: DIRECT_LIMIT_MS });
    }
  }

  async #addFirewallRulesElevated(): Promise<void> {
    const netsh = (args: string[]) => `& ${[this.#netsh, ...args].map(psQuote).join(" ")}`;
    // These commands must not contain double quotes: `Start-Process` joins its arguments with blanks and escapes
    // nothing.
    const steps = this.#rules.map(([name, direction]) => {
      const add = `${netsh(this.#firewallRuleArgs(name, direction))}; if ($LASTEXITCODE -ne 0) { exit $LASTEXITCODE }`;
      return `${netsh(showRuleArgs(name))} | Out-Null; if ($LASTEXITCODE -ne 0) { ${add} }`;
    });
    const args = [...powerShellSwitches, steps.join("; ")].map(psQuote).join(",");
    const command = [
      "$ErrorActionPreference = 'Stop'",
      `$process = Start-Process -FilePath ${psQuote(this.#powerShell)} -ArgumentList ${args} -Verb RunAs -WindowStyle Hidden -Wait -PassThru`,
      "exit $process.ExitCode",
    ].join("; ");
    await runProcess(this.#powerShell, [...powerShellSwitches, command], { timeoutMs: ELEVATED_LIMIT_MS });
  }

  #firewallRuleExists(name: string): Promise<boolean> {
    return runProcess(this.#netsh, showRuleArgs(name), { timeoutMs: DIRECT_LIMIT_MS }).then(
      () => true,
      () => false,
    );
  }

  #firewallRuleArgs(name: string, direction: Direction): string[] {
    return [
      ...["advfirewall", "firewall", "add", "rule", `name=${name}`, `dir=${direction}`, "action=allow"],
      ...["protocol=TCP", `${direction === "in" ? "localport" : "remoteport"}=${this.#port}`],
      ...["localip=127.0.0.1", "remoteip=127.0.0.1", "profile=any"],
    ];
  }
}
