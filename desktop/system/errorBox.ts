import { type Command, powerShellWindow, runFirst } from "./command.ts";

/** Programs that can show an error message in a box, the best first. */
export function errorBoxCommands(platform: NodeJS.Platform, title: string, text: string): Command[] {
  if (platform === "win32") {
    // Without the invisible form as its owner, the box would stay hidden. `questionBox.ts` explains why.
    const script = `Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
[void][Windows.Forms.MessageBox]::Show($owner, $env:BOX_TEXT, $env:BOX_TITLE, 'OK', 'Error')`;
    return [powerShellWindow(script, { BOX_TITLE: title, BOX_TEXT: text })];
  }
  if (platform === "darwin") {
    const script =
      "on run argv\ndisplay alert (item 1 of argv) message (item 2 of argv) as critical\nend run";
    return [{ program: "osascript", args: ["-e", script, title, text] }];
  }
  return [
    { program: "zenity", args: ["--error", "--no-markup", `--title=${title}`, `--text=${text}`] },
    { program: "kdialog", args: ["--title", title, "--error", text] },
  ];
}

/** Writes the error to standard error. If `visible`, it also shows it in a box and waits until the user closes that. */
export async function showErrorBox(title: string, text: string, visible: boolean): Promise<void> {
  process.stderr.write(`${title}\n${text}\n`);
  if (visible) await runFirst(errorBoxCommands(process.platform, title, text));
}
