import { copyFile, mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";

/**
 * Copies the user's definitions of subagents, and then the predefined ones, to the folder where runs read them. Only
 * single `.md` files are copied, no folders. Never fails.
 */
export async function initRuntimeSubagentAgents(
  agentsFolder: string,
  homeStateDirectory: string,
  predefinedFolder = process.env.TAVO_BUILTIN_AGENTS_DIR,
): Promise<void> {
  await mkdir(agentsFolder, { recursive: true }).catch(() => {});
  for (const source of [
    join(homeStateDirectory, "agents"),
    ...(predefinedFolder ? [predefinedFolder] : []),
  ]) {
    for (const entry of await readdir(source, { withFileTypes: true }).catch(() => [])) {
      if (!entry.isFile() || !entry.name.endsWith(".md")) continue;
      await copyFile(join(source, entry.name), join(agentsFolder, entry.name)).catch(() => {});
    }
  }
}
