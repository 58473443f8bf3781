import { buildPagesOnce } from "./buildPages.ts";

/**
 * Builds the program's own pages, except that each of these modules of `frontend/` stands under its name in the
 * page's global scope. Answers the folder, which the caller removes.
 */
export async function buildExposingPages(modules: Record<string, string>): Promise<string> {
  const expose = Object.entries(modules)
    .map(([name, path]) => `\nimport * as ${name} from "./${path}"; Object.assign(globalThis, { ${name} });`)
    .join("");
  return buildPagesOnce([
    {
      name: "expose-modules",
      transform: (code, id) => (id.endsWith("/frontend/main.tsx") ? code + expose : undefined),
    },
  ]);
}
