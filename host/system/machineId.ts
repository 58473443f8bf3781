import { createHash } from "node:crypto";
import { cpus, hostname, totalmem } from "node:os";
import { type Command, runCommand } from "../../desktop/system/command.ts";
import { windowsProgram } from "../../shared/windowsProgram.ts";

interface IdentitySource {
  command: Command;
  /** Finds the system's own identifier in the command's output, as its first group. */
  pattern: RegExp;
  /** Adds the processor's name to the id: Windows installations that were copied share their identifier. */
  withProcessor: boolean;
}

const sources: Partial<Record<NodeJS.Platform, IdentitySource>> = {
  win32: {
    command: {
      program: windowsProgram(process.env, "reg.exe"),
      args: ["query", "HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography", "/v", "MachineGuid"],
    },
    pattern: /MachineGuid\s+REG_SZ\s+([\w-]+)/i,
    withProcessor: true,
  },
  darwin: {
    command: { program: "ioreg", args: ["-r", "-d", "2", "-c", "IOPlatformExpertDevice"] },
    pattern: /"IOPlatformUUID" = "([^"]+)"/,
    withProcessor: false,
  },
  linux: {
    command: { program: "cat", args: ["/etc/machine-id"] },
    pattern: /^\s*(\S.*?)\s*$/s,
    withProcessor: false,
  },
};

export interface Computer {
  platform: NodeJS.Platform;
  hostName: string;
  processor: string | undefined;
  memory: number;
  /** Runs a program and returns its output; undefined when it fails. */
  ask(command: Command): Promise<string | undefined>;
}

/** An id of 64 hexadecimal digits for this computer. Another host name changes it. */
export async function machineIdOf({ platform, hostName, processor, memory, ask }: Computer): Promise<string> {
  const source = sources[platform];
  const identifier = source?.pattern.exec((await ask(source.command)) ?? "")?.[1];
  const parts = identifier
    ? [identifier, source.withProcessor ? (processor ?? "") : "", hostName]
    : [hostName, processor ?? "unknown", String(memory), platform];
  return createHash("sha256").update(parts.join("")).digest("hex");
}

let machineId: Promise<string> | undefined;

export function getMachineId(): Promise<string> {
  machineId ??= machineIdOf({
    platform: process.platform,
    hostName: hostname(),
    processor: cpus()[0]?.model,
    memory: totalmem(),
    ask: async (command) => {
      const result = await runCommand(command, 5000);
      return result?.code === 0 ? result.output : undefined;
    },
  });
  return machineId;
}
