import { type Command, feedCommand, powerShell, runFirst } from "./command.ts";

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

/**
 * Returns the text on the clipboard, or "" if it holds no text. Resolves with undefined if no program is installed that
 * can read it.
 */
export async function readClipboardText(): Promise<string | undefined> {
  const result = await runFirst(clipboardCommands(process.platform, process.env), LIMIT_MS);
  // These programs also fail if the clipboard is empty or holds something other than text.
  return result && (result.code === 0 ? result.output : "");
}

/**
 * Reads standard input as UTF-8 itself, because PowerShell would use the console's encoding. An empty text needs
 * `Clear`, since `Set-Clipboard` refuses it.
 */
const WINDOWS_WRITER = `$ErrorActionPreference = 'Stop'
$text = (New-Object IO.StreamReader([Console]::OpenStandardInput(), [Text.Encoding]::UTF8)).ReadToEnd()
if ($text) { Set-Clipboard -Value $text } else {
  Add-Type -AssemblyName System.Windows.Forms
  [Windows.Forms.Clipboard]::Clear()
}`;

function writingCommands(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): Command[] {
  if (platform === "win32") return [powerShell(WINDOWS_WRITER)];
  if (platform === "darwin") return [{ program: "pbcopy", args: [], env: { LC_CTYPE: "UTF-8" } }];
  const commands: Command[] = [];
  if (env.WAYLAND_DISPLAY) commands.push({ program: "wl-copy", args: [] });
  if (env.DISPLAY) {
    commands.push({ program: "xclip", args: ["-selection", "clipboard", "-in"] });
    commands.push({ program: "xsel", args: ["--clipboard", "--input"] });
  }
  return commands;
}

/** Resolves with false if no program is installed that can write to the clipboard. */
export async function writeClipboardText(text: string): Promise<boolean> {
  for (const command of writingCommands(process.platform, process.env)) {
    const code = await feedCommand(command, text, LIMIT_MS);
    if (code === 0) return true;
    if (code !== undefined) throw new Error(`${command.program} ended with code ${code}`);
  }
  return false;
}
