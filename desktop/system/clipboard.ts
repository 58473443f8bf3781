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

/** The text on the clipboard, empty when it holds none. Nothing where the system has no way to read it. */
export async function readClipboardText(): Promise<string | undefined> {
  const result = await runFirst(clipboardCommands(process.platform, process.env), LIMIT_MS);
  // The tools fail for an empty clipboard and for one that holds something else.
  return result && (result.code === 0 ? result.output : "");
}

/** Reads its input as bytes: the console's own encoding is not UTF-8. `Set-Clipboard` refuses an empty text. */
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

/** False where the system has no way to write it. */
export async function writeClipboardText(text: string): Promise<boolean> {
  for (const command of writingCommands(process.platform, process.env)) {
    const code = await feedCommand(command, text, LIMIT_MS);
    if (code === 0) return true;
    if (code !== undefined) throw new Error(`${command.program} ended with code ${code}`);
  }
  return false;
}
