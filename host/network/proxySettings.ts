import { type Command, runCommand } from "../../desktop/system/command.ts";
import { windowsProgram } from "../../shared/windowsProgram.ts";

/** What the system's settings say about the way to outside hosts. */
export interface ProxySettings {
  http?: string | undefined;
  https?: string | undefined;
  /** Hosts that are reached without a proxy. A "*" stands for any text, and "<local>" for all names without a dot. */
  exceptions: string[];
  /** The address of a script that chooses a proxy for each host. Where it answers, the other members don't count. */
  script?: string | undefined;
}

const READ_LIMIT_MS = 3000;

/**
 * The variables with which the program was started. Later, `process.env` also names the proxy for the commands that the
 * program starts.
 */
export const startVariables = { ...process.env };

const sources: Partial<
  Record<NodeJS.Platform, { command: Command; parse: (text: string) => ProxySettings }>
> = {
  win32: {
    command: {
      program: windowsProgram(process.env, "reg.exe"),
      args: ["query", "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings"],
    },
    parse: parseWindowsSettings,
  },
  darwin: { command: { program: "/usr/sbin/scutil", args: ["--proxy"] }, parse: parseMacSettings },
};

/** The proxy in environment variables. As in other programs, it counts before the one in the system's settings. */
export function settingsFromVariables(env = startVariables): ProxySettings | undefined {
  const variable = (name: string) => env[name] || env[name.toLowerCase()];
  const all = variable("ALL_PROXY");
  const [http, https] = [variable("HTTP_PROXY") ?? all, variable("HTTPS_PROXY") ?? all];
  if (http || https) {
    const exceptions = (variable("NO_PROXY") ?? "").split(/[\s,]+/).filter(Boolean);
    return {
      http: addressOf(http),
      https: addressOf(https),
      exceptions: exceptions.flatMap((host) => [host, `*.${host.replace(/^\*?\./, "")}`]),
    };
  }
  return undefined;
}

export async function readProxySettings(env = startVariables): Promise<ProxySettings> {
  const own = settingsFromVariables(env);
  if (own) return own;
  const source = sources[process.platform];
  if (!source) return { exceptions: [] };
  const answer = await runCommand(source.command, READ_LIMIT_MS);
  return answer?.code === 0 ? source.parse(answer.output) : { exceptions: [] };
}

export function parseWindowsSettings(text: string): ProxySettings {
  const value = (name: string) =>
    new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(\\S.*?)\\s*$`, "m").exec(text)?.[1];
  const exceptions =
    value("ProxyOverride")
      ?.split(/[\s;]+/)
      .filter(Boolean) ?? [];
  const script = value("AutoConfigURL");
  if (Number(value("ProxyEnable")) !== 1) return { exceptions, script };
  // Windows stores either one proxy for everything, or one for each protocol:
  // "http=127.0.0.1:7890;https=127.0.0.1:7890".
  const servers = (value("ProxyServer") ?? "").split(/[\s;]+/).filter(Boolean);
  const serverFor = (protocol: string) => {
    const named = servers.find((server) => server.startsWith(`${protocol}=`))?.slice(protocol.length + 1);
    return addressOf(named ?? servers.find((server) => !server.includes("=")));
  };
  return { http: serverFor("http"), https: serverFor("https"), exceptions, script };
}

export function parseMacSettings(text: string): ProxySettings {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.*)$`, "m").exec(text)?.[1];
  const serverFor = (protocol: string) =>
    value(`${protocol}Enable`) === "1"
      ? addressOf(`${value(`${protocol}Proxy`)}:${value(`${protocol}Port`)}`)
      : undefined;
  const exceptions = [...text.matchAll(/^\s*\d+ : (.*)$/gm)].map(([, host = ""]) => host);
  const script = value("ProxyAutoConfigEnable") === "1" ? value("ProxyAutoConfigURLString") : undefined;
  return { http: serverFor("HTTP"), https: serverFor("HTTPS"), exceptions, script };
}

/** The address of an HTTP proxy; undefined for proxies of other kinds. */
export function addressOf(server: string | undefined): string | undefined {
  const address = server && (server.includes("://") ? server : `http://${server}`);
  return address?.startsWith("http") && URL.canParse(address) ? address : undefined;
}
