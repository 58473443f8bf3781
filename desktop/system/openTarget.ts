import { dirname, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { type Command, launchCommand, powerShell } from "./command.ts";
import { SessionBus } from "./SessionBus.ts";

export function openCommand(platform: NodeJS.Platform, target: string): Command {
  if (platform === "win32") {
    const script = `
$start = New-Object Diagnostics.ProcessStartInfo $env:OPEN_TARGET
$start.UseShellExecute = $true
try { [void][Diagnostics.Process]::Start($start) } catch {
  # No program is known for such files: let the user choose one.
  if ($_.Exception.GetBaseException().NativeErrorCode -ne 1155) { throw }
  $ask = 'shell32.dll,OpenAs_RunDLL ' + $env:OPEN_TARGET
  Start-Process "$env:SystemRoot\\System32\\rundll32.exe" -ArgumentList $ask
}`;
    return powerShell(script, { OPEN_TARGET: target });
  }
  return { program: platform === "darwin" ? "open" : "xdg-open", args: [target] };
}

/**
 * Opens an address, or a file or folder given by its absolute path, with the program that the system uses for it.
 * Resolves with false if the system has no command for that.
 */
export function openTarget(target: string): Promise<boolean> {
  return launchCommand(openCommand(process.platform, target));
}

/**
 * The command that shows a file selected in the file manager. On Linux it only opens the file's folder, since not every
 * file manager can select files.
 */
export function revealCommand(platform: NodeJS.Platform, path: string): Command {
  if (platform === "win32") {
    const script = `Start-Process "$env:SystemRoot\\explorer.exe" -ArgumentList ('/select,"' + $env:REVEAL_PATH + '"')`;
    return powerShell(script, { REVEAL_PATH: path });
  }
  if (platform === "darwin") return { program: "open", args: ["-R", path] };
  return openCommand(platform, dirname(path));
}

/** Opens the file manager with this file or folder selected. Resolves with false if the system can't do that. */
export async function revealInFolder(path: string): Promise<boolean> {
  const target = resolve(path);
  if (process.platform === "linux" && (await showInFileManager(target))) return true;
  return launchCommand(revealCommand(process.platform, target));
}

async function showInFileManager(path: string): Promise<boolean> {
  const bus = await SessionBus.connect();
  if (!bus) return false;
  try {
    await bus.call({
      destination: "org.freedesktop.FileManager1",
      path: "/org/freedesktop/FileManager1",
      interface: "org.freedesktop.FileManager1",
      member: "ShowItems",
      signature: "ass",
      body: [[pathToFileURL(path).href], ""],
    });
    return true;
  } catch {
    return false;
  } finally {
    bus.close();
  }
}
