import type { Protocol } from "devtools-protocol";
import { launchCommand } from "../system/command.ts";

/**
 * If macOS sends an address back to our browser within this time after it was passed on, it is dropped. Otherwise it
 * could go back and forth for ever.
 */
const RETURN_LIMIT_MS = 5000;
const justOpened = new Set<string>();

/**
 * Passes a page on to the user's own browser if macOS has opened it in ours by mistake, and returns true then.
 *
 * When both are the same application, macOS can't tell them apart, and sends our browser the links, files and new
 * windows that the user opens anywhere. They are recognised by their address: a page that another page opens has none
 * yet.
 */
export function openForUser(program: string, { url, openerId }: Protocol.Target.TargetInfo): boolean {
  const isNewTab = /^\w+:\/\/newtab\b/.test(url);
  if (process.platform !== "darwin" || openerId || !(isNewTab || /^(https?|file):/.test(url))) return false;
  if (justOpened.has(url)) return true;
  justOpened.add(url);
  setTimeout(() => justOpened.delete(url), RETURN_LIMIT_MS).unref();
  // Starts the browser once more without our profile, so it hands the address to the user's running browser. Started
  // through `open`, because a child process of the host would not have the permissions that the user gave his browser.
  const args = ["-n", "-a", program.replace(/\.app\/.*/, ".app"), ...(isNewTab ? [] : ["--args", url])];
  launchCommand({ program: "open", args }).catch(() => {});
  return true;
}
