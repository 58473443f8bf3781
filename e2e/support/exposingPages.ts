import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";

/**
 * Builds the program's own pages, except that each of these modules of `frontend/` stands under its name in the
 * page's global scope. Answers the folder, which the caller removes.
 */
export async function buildExposingPages(modules: Record<string, string>): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "tavo-exposing-pages-"));
  const expose = Object.entries(modules)
    .map(([name, path]) => `\nimport * as ${name} from "./${path}"; Object.assign(globalThis, { ${name} });`)
    .join("");
  await build({
    configFile: "vite.config.ts",
    logLevel: "warn",
    build: { outDir: folder, emptyOutDir: true },
    plugins: [
      {
        name: "expose-modules",
        transform: (code, id) => (id.endsWith("/frontend/main.tsx") ? code + expose : undefined),
      },
    ],
  });
  return folder;
}
