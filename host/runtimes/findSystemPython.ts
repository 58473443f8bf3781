/*
 * Finds a usable Python on macOS by running each candidate and having it report its real path and
 * version as JSON. `findSystemPython` returns the first candidate that `probe` accepts, and null
 * on other platforms or if none fits.
 */
import { dirname } from "node:path";
import { type Environment, runProcess } from "../../desktop/system/runProcess.ts";
import type { Machine } from "./runtimeSpecs.ts";

export interface PythonRuntime {
  pythonExecutable: string;
  environment: Environment;
  /**
   * For a system Python, this is two levels above the executable: `/usr/local/bin/python3` gives
   * `/usr/local`.
   */
  root: string;
  version: string;
  source: "system" | "managed";
}

const CANDIDATES = ["python3", "/opt/homebrew/bin/python3", "/usr/local/bin/python3", "/usr/bin/python3"];
const DESCRIBE_YOURSELF =
  "import json,os,sys; print(json.dumps({'path': os.path.realpath(sys.executable), 'version': list(sys.version_info[:3])}))";

/** The first Python on this Mac whose version is between 3.10 and 3.14. */
export async function findSystemPython(requirePip: boolean, machine: Machine): Promise<PythonRuntime | null> {
  if (machine.platform !== "darwin") return null;
  const named = machine.env.TAVOAGENT_SYSTEM_PYTHON?.trim();
  // A named Python replaces the list, so nothing else is tried if it fails.
  for (const candidate of named ? [named] : CANDIDATES) {
    const python = await probe(candidate, requirePip, machine.env).catch(() => null);
    if (python) return python;
  }
  return null;
}

async function probe(
  candidate: string,
  requirePip: boolean,
  env: Environment,
): Promise<PythonRuntime | null> {
  const { stdout } = await runProcess(candidate, ["-c", DESCRIBE_YOURSELF], { env, timeoutMs: 15_000 });
  const { path, version } = JSON.parse(stdout.split("\n").at(-1) ?? "");
  const [major, minor, micro = 0] = version;
  // Both bounds are included: 3.10 and 3.14 pass, 3.9 and 3.15 don't.
  if (!path || major !== 3 || !Number.isInteger(minor) || minor < 10 || minor > 14) return null;
  // The output is not needed. If pip is missing, this throws, and the caller moves on to the next
  // candidate.
  if (requirePip) await runProcess(path, ["-m", "pip", "--version"], { env, timeoutMs: 30_000 });
  return {
    pythonExecutable: path,
    environment: { ...env },
    root: dirname(dirname(path)),
    version: `${major}.${minor}.${micro}`,
    source: "system",
  };
}
