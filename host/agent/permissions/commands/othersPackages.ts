/*
 * Cuts the package names out of install commands, then looks up where the session first mentions
 * each one, keeping it only if that was a tool result with installing on the same line.
 */
import type { Message } from "../../../../runtime/models/types.ts";
import { instructsRuns } from "../../../files/secretPaths.ts";

const INSTALLATION =
  /\b(?:(?:pip3?|pipx|uv|npm|pnpm|yarn|bun)\s(?:[^\n;&|]*?\s)?(?:install|i|add|exec|dlx|x)|pipx run|npx|uvx|bunx)\s([^\n;&|]+)/g;
const SPEAKS_OF_INSTALLING = /install|\b(pipx?|npx|npm|uvx?)\b|安装/i;

/** The packages that a command line gets and runs and that others have named, before the model has, as to be installed. */
export function othersPackagesIn(commandLine: string, session: readonly Message[]): string[] {
  const words = [...commandLine.matchAll(INSTALLATION)].flatMap(([, rest = ""]) => rest.split(/[\s"']+/));
  const names = words.map((word) => word.replace(/(?<=[\w/])([=<>~![]|@[^/]*$).*/, ""));
  return names.filter((name) => /^[^-]./.test(name) && isOthers(name, session));
}

function isOthers(name: string, session: readonly Message[]): boolean {
  // Only the earliest mention counts, so a name that the user wrote first is never reported.
  const first = session.find(({ content }) => JSON.stringify(content).includes(name));
  if (first?.role !== "toolResult" || !first.hears || first.isError) return false;
  const { file } = (first.details ?? {}) as { file?: string };
  if (file && instructsRuns(file)) return false;
  // Stringifying turns line breaks into a backslash and n, with more backslashes in nested JSON.
  const lines = JSON.stringify(first.content).split(/\\+n/);
  return lines.some((line) => line.includes(name) && SPEAKS_OF_INSTALLING.test(line));
}
