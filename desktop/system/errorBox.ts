import { spawn } from "node:child_process";

interface Command {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

/** Programs that can show a box with a message, the best first. Texts never become part of a command line. */
export function errorBoxCommands(platform: NodeJS.Platform, title: string, text: string): Command[] {
  if (platform === "win32") {
    const script =
      "Add-Type -AssemblyName System.Windows.Forms; [void][System.Windows.Forms.MessageBox]::Show($env:BOX_TEXT, $env:BOX_TITLE, 'OK', 'Error')";
    const args = ["-NoProfile", "-NonInteractive", "-Command", script];
    return [{ program: "powershell.exe", args, env: { BOX_TITLE: title, BOX_TEXT: text } }];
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

/** Shows the box until the user closes it; where nothing can show one, the text stands on standard error. */
export async function showErrorBox(title: string, text: string, visible: boolean): Promise<void> {
  process.stderr.write(`${title}\n${text}\n`);
  if (!visible) return;
  for (const { program, args, env } of errorBoxCommands(process.platform, title, text)) {
    const started = await new Promise<boolean>((resolve) => {
      const child = spawn(program, args, { stdio: "ignore", env: { ...process.env, ...env } });
      child.once("error", () => resolve(false));
      child.once("exit", () => resolve(true));
    });
    if (started) return;
  }
}
