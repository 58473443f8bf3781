import type { Protocol } from "devtools-protocol";
import { launchCommand } from "../system/command.ts";

/** Should the system bring an address back to us, it must not go round for ever. */
const RETURN_LIMIT_MS = 5000;
const justOpened = new Set<string>();

/**
 * macOS takes our browsers for the user's own where all are of one make, and brings them what he opens anywhere: links,
 * files, a new window. Such a page has an address from the start; one that another page opens gets it later. True when
 * the page came in this way, and now belongs to the user's own browser.
 */
export function openForUser(program: string, { url, openerId }: Protocol.Target.TargetInfo): boolean {
  const isNewTab = /^\w+:\/\/newtab\b/.test(url);
  if (process.platform !== "darwin" || openerId || !(isNewTab || /^(https?|file):/.test(url))) return false;
  if (justOpened.has(url)) return true;
  justOpened.add(url);
  setTimeout(() => justOpened.delete(url), RETURN_LIMIT_MS).unref();
  // A further copy without our profile finds his windows. As a child of ours it would lack his permissions.
  const args = ["-n", "-a", program.replace(/\.app\/.*/, ".app"), ...(isNewTab ? [] : ["--args", url])];
  launchCommand({ program: "open", args }).catch(() => {});
  return true;
}
