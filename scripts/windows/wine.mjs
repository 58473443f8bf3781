import { join } from "node:path";
import { root } from "../setup.mjs";

/** The folder with the Windows environment that `scripts/windows.mjs` prepares. */
export const folder = join(root, ".cache", "windows");

/** Wine shows the Linux file system as drive Z. */
export const windowsPath = (path) => `Z:${path.replaceAll("/", "\\")}`;
export const linuxPath = (text) =>
  text.replace(/Z:\\([^,;]*)/gi, (_, path) => `/${path.replaceAll("\\", "/")}`);

const PUT_LIBRARY = `mount --bind "$0" /usr/lib/x86_64-linux-gnu/wine/x86_64-windows/kernelbase.dll && exec wine "$@"`;

/** Returns the command and environment with which Wine runs a Windows program. */
export function wine(args, env = process.env) {
  const settings = {
    WINEPREFIX: join(folder, "prefix"),
    WINEDEBUG: "-all",
    NODE_SKIP_PLATFORM_CHECK: "1",
    // Native packages for Windows are installed here, not in the project's own `node_modules`.
    NODE_PATH: windowsPath(join(folder, "node_modules")),
  };
  const library = join(folder, "kernelbase.dll");
  return ["unshare", ["-m", "sh", "-c", PUT_LIBRARY, library, ...args], { env: { ...env, ...settings } }];
}
