/*
 * Turns one description of a file dialog into the commands that can show it on a platform. Windows
 * and macOS receive the whole description as JSON, which a fixed script parses, while `zenity` and
 * `kdialog` get it translated into options. Whichever program runs, it writes the chosen paths on
 * separate lines, so `showFileDialog` can split the output in the same way everywhere.
 */
import { join } from "node:path";
import type { FileFilter, OpenDialogOptions } from "../../shared/api/dialogs.ts";
import { type Command, powerShellWindow } from "./command.ts";
import { windowsFolderDialog } from "./windowsFolderDialog.ts";

/**
 * `defaultPath` is left out because `showFileDialog` has already split it into `folder` and
 * `name`. The filters are required here, possibly as an empty list, so the builders can loop over
 * them unchecked.
 */
export interface FileDialog extends Omit<OpenDialogOptions, "defaultPath" | "filters"> {
  save: boolean;
  filters: FileFilter[];
  /** The folder that the dialog shows first. */
  folder?: string;
  /** The file name that the dialog suggests. */
  name?: string;
}

/** Programs that show a file dialog and write each chosen path on a line, the best first. */
export function fileDialogCommands(platform: NodeJS.Platform, dialog: FileDialog): Command[] {
  if (platform === "win32") return [powerShellWindow(windowsDialog, { DIALOG: JSON.stringify(dialog) })];
  if (platform === "darwin") {
    const args = ["-l", "JavaScript", "-e", macDialog, JSON.stringify(dialog)];
    return [{ program: "osascript", args }];
  }
  // `runFirst` goes on to `kdialog` only if `zenity` can't be started. Cancelling `zenity` is a
  // result too, so no second dialog follows.
  return [zenity(dialog), kdialog(dialog)];
}

/** The filter's extensions as patterns, in lower and upper case, since Linux distinguishes them. */
export function filePatterns({ extensions }: FileFilter): string[] {
  return extensions.flatMap((extension) => {
    // "*" stays as it is, since "*.*" would miss names without a dot. Otherwise "pdf" gives
    // "*.pdf" and "*.PDF", while "001" gives one pattern because the set drops the duplicate.
    if (extension === "*") return ["*"];
    return [...new Set([`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`])];
  });
}

function zenity({ save, title, folder, name = "", multiple, directory, filters }: FileDialog): Command {
  const args = ["--file-selection"];
  if (title) args.push(`--title=${title}`);
  if (save) args.push("--save", "--confirm-overwrite");
  // By default `zenity` puts "|" between the paths, but the caller splits at line breaks.
  if (multiple) args.push("--multiple", "--separator=\n");
  if (directory) args.push("--directory");
  // `zenity` takes the path for a folder only if it ends with a slash.
  if (folder || name) args.push(`--filename=${folder ? join(folder, "/", name) : name}`);
  for (const filter of filters) {
    // The first "|" ends the filter's name, so one inside the name is replaced: "A|B" with "pdf"
    // becomes "A B | *.pdf *.PDF".
    args.push(`--file-filter=${filter.name.replaceAll("|", " ")} | ${filePatterns(filter).join(" ")}`);
  }
  return { program: "zenity", args };
}

function kdialog({ save, title, folder, name = "", multiple, directory, filters }: FileDialog): Command {
  const args = title ? ["--title", title] : [];
  // The filter is recognised by its position after the start path, so there must always be a
  // start, if only ".".
  const start = folder ? join(folder, name) : name || ".";
  if (directory) return { program: "kdialog", args: [...args, "--getexistingdirectory", start] };
  if (multiple) args.push("--multiple", "--separate-output");
  args.push(save ? "--getsavefilename" : "--getopenfilename", start);
  const texts = filters.map((filter) => `${filter.name} (${filePatterns(filter).join(" ")})`);
  // All filters form a single argument with one filter on each line.
  if (texts.length > 0) args.push(texts.join("\n"));
  return { program: "kdialog", args };
}

/**
 * `osascript` passes the JSON to `run` as its first argument and prints what `run` returns. A
 * single choice isn't a list, so `flat` brings both cases into one form. The doubled backslash
 * leaves "\n" for the script to interpret.
 */
const macDialog = `function run([text]) {
  const { save, title, folder, name, multiple, directory, filters } = JSON.parse(text);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  const options = {};
  if (title) options.withPrompt = title;
  if (folder) options.defaultLocation = Path(folder);
  if (save) {
    if (name) options.defaultName = name;
    return app.chooseFileName(options).toString();
  }
  options.multipleSelectionsAllowed = Boolean(multiple);
  const types = filters.flatMap(({ extensions }) => extensions);
  if (!directory && types.length > 0 && !types.includes("*")) options.ofType = types;
  const chosen = directory ? app.chooseFolder(options) : app.chooseFile(options);
  return [chosen].flat().map(String).join("\\n");
}`;

/** The invisible form is `TopMost`, so the dialog that it owns opens above all other windows. */
const windowsDialog = `
Add-Type -AssemblyName System.Windows.Forms
$options = $env:DIALOG | ConvertFrom-Json
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($options.directory) {
  ${windowsFolderDialog}
  $paths = [FolderDialog]::Choose($owner.Handle, $options.title, $options.folder, [bool]$options.multiple)
  $paths | ForEach-Object { [Console]::Out.WriteLine($_) }
  exit
}
if ($options.save) { $dialog = New-Object Windows.Forms.SaveFileDialog }
else { $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = [bool]$options.multiple } }
$dialog.Title = $options.title
$dialog.InitialDirectory = $options.folder
$dialog.FileName = $options.name
$dialog.Filter = @($options.filters | ForEach-Object {
  $_.name.Replace('|', ' ') + '|' + (@($_.extensions | ForEach-Object { '*.' + $_ }) -join ';')
}) -join '|'
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames | ForEach-Object { [Console]::Out.WriteLine($_) } }`;
