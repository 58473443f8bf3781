import { join } from "node:path";
import { root } from "../setup.mjs";

/** Holds the Windows that `scripts/windows.mjs` prepares. */
export const folder = join(root, ".cache", "windows");

/** Wine shows this computer's files as its drive Z. */
export const windowsPath = (path) => `Z:${path.replaceAll("/", "\\")}`;
export const linuxPath = (text) =>
  text.replace(/Z:\\([^,;]*)/gi, (_, path) => `/${path.replaceAll("\\", "/")}`);

const PUT_LIBRARY = `mount --bind "$0" /usr/lib/x86_64-linux-gnu/wine/x86_64-windows/kernelbase.dll && exec wine "$@"`;

/** A command that runs a program of Windows, with its environment. */
export function wine(args, env = process.env) {
  const settings = {
    WINEPREFIX: join(folder, "prefix"),
    WINEDEBUG: "-all",
    NODE_SKIP_PLATFORM_CHECK: "1",
    // What packages bring for Windows alone.
    NODE_PATH: windowsPath(join(folder, "node_modules")),
  };
  const library = join(folder, "kernelbase.dll");
  return ["unshare", ["-m", "sh", "-c", PUT_LIBRARY, library, ...args], { env: { ...env, ...settings } }];
}
