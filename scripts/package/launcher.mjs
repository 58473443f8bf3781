// Updates never replace the launcher, so it relies on as little as possible: the file `current`, and the paths of
// Node.js and the host within a version's folder.
import { writeFileSync } from "node:fs";
import { join } from "node:path";

/** `exec` replaces the shell by the host, so that the host itself gets signals and inherited channels. */
const shellScript = `#!/bin/sh
self=$0
[ -L "$self" ] && self=$(readlink -f "$self")
case $self in */*) root=\${self%/*} ;; *) root=. ;; esac
root=$(CDPATH= cd -- "$root" && pwd) || exit 1
read -r version < "$root/current"
folder=$root/versions/$version
export NODE_COMPILE_CACHE="$folder/.cache/compiled"
exec "$folder/bin/node" "$folder/host/main.ts" "$@"
`;

/**
 * Starts the host without the console window that a double click opens. That window would stay as long as the program
 * runs, and closing it would end the program.
 */
const startWithoutConsole =
  "require('child_process').spawn(process.execPath, [process.env.TAVO_FOLDER + '/host/main.ts'], { detached: true, stdio: 'ignore', windowsHide: true }).unref()";

const batchFile = String.raw`@echo off
setlocal
set /p TAVO_VERSION=<"%~dp0current"
set "TAVO_FOLDER=%~dp0versions\%TAVO_VERSION%"
set "UV_THREADPOOL_SIZE=32"
set "NODE_COMPILE_CACHE=%TAVO_FOLDER%\.cache\compiled"
if "%~1"=="" "%TAVO_FOLDER%\bin\node.exe" -e "${startWithoutConsole}" && exit /b
"%TAVO_FOLDER%\bin\node.exe" "%TAVO_FOLDER%\host\main.ts" %*
`.replaceAll("\n", "\r\n");

export function writeLauncher(program) {
  if (process.platform === "win32") writeFileSync(join(program, "tavoagent.cmd"), batchFile);
  else writeFileSync(join(program, "tavoagent"), shellScript, { mode: 0o755 });
}
