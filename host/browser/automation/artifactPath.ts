import { chmod, lstat, mkdir, mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** For a picture or a document that the model has named no place for. */
export async function artifactPath(kind: "screenshot" | "pdf"): Promise<string> {
  const name = kind === "pdf" ? `page-${Date.now()}.pdf` : `screenshot-${Date.now()}.png`;
  const folder = join(tmpdir(), `tavoagent-browser-${kind === "pdf" ? "pdf" : "screenshots"}`);
  return join(await privateFolder(folder), name);
}

/** Closed to other accounts: the pages are those where the user is signed in. One of them may have made the folder first. */
async function privateFolder(path: string): Promise<string> {
  await mkdir(path, { mode: 0o700 }).catch(() => {});
  const found = await lstat(path);
  const isOwn = found.isDirectory() && found.uid === (process.getuid?.() ?? found.uid);
  if (!isOwn) return mkdtemp(`${path}-`);
  await chmod(path, 0o700);
  return path;
}
