import { type Command, powerShell, runFirst } from "./command.ts";

const LIMIT_MS = 5000;

export function clipboardCommands(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): Command[] {
  if (platform === "win32") return [powerShell("[Console]::Out.Write((Get-Clipboard -Raw))")];
  if (platform === "darwin") return [{ program: "pbpaste", args: [], env: { LC_CTYPE: "UTF-8" } }];
  const commands: Command[] = [];
  if (env.WAYLAND_DISPLAY) commands.push({ program: "wl-paste", args: ["--no-newline"] });
  if (env.DISPLAY) {
    commands.push({ program: "xclip", args: ["-selection", "clipboard", "-out"] });
    commands.push({ program: "xsel", args: ["--clipboard", "--output"] });
  }
  return commands;
}

/** The text on the clipboard, empty when it holds none. Nothing where the system has no way to read it. */
export async function readClipboardText(): Promise<string | undefined> {
  const result = await runFirst(clipboardCommands(process.platform, process.env), LIMIT_MS);
  // The tools fail for an empty clipboard and for one that holds something else.
  return result && (result.code === 0 ? result.output : "");
}
