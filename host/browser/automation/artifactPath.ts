import { chmod, lstat, mkdir, mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Where a screenshot or PDF goes when the model has named no path. */
export async function artifactPath(kind: "screenshot" | "pdf"): Promise<string> {
  const name = kind === "pdf" ? `page-${Date.now()}.pdf` : `screenshot-${Date.now()}.png`;
  const folder = join(tmpdir(), `tavoagent-browser-${kind === "pdf" ? "pdf" : "screenshots"}`);
  return join(await privateFolder(folder), name);
}

/**
 * Makes a folder that other accounts of the computer can't open, since its pictures may show pages where the user is
 * signed in. If the folder already belongs to another account, a new one is made.
 */
async function privateFolder(path: string): Promise<string> {
  await mkdir(path, { mode: 0o700 }).catch(() => {});
  const found = await lstat(path);
  const isOwn = found.isDirectory() && found.uid === (process.getuid?.() ?? found.uid);
  if (!isOwn) return mkdtemp(`${path}-`);
  await chmod(path, 0o700);
  return path;
}
