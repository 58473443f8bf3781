import { readFileSync } from "node:fs";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, defineConfig, type Plugin } from "vite";

const { version } = JSON.parse(readFileSync(join(import.meta.dirname, "package.json"), "utf8"));

const target = "chrome120";

/** Adds the script that the desktop layer runs in the main window's page before its own. */
const bridge: Plugin = {
  name: "bridge",
  async generateBundle() {
    const bundles = await build({
      configFile: false,
      logLevel: "warn",
      build: {
        target,
        write: false,
        lib: { entry: "bridge/mainWindow.ts", formats: ["iife"], name: "bridge" },
      },
    });
    const [bundle] = bundles as Extract<typeof bundles, unknown[]>;
    this.emitFile({ type: "asset", fileName: "bridge.js", source: bundle?.output[0].code ?? "" });
  },
};

export default defineConfig({
  root: "frontend",
  plugins: [react(), tailwindcss(), bridge],
  envPrefix: "TAVOAGENT_BUILD_",
  define: { "import.meta.env.TAVOAGENT_VERSION": JSON.stringify(version) },
  build: {
    outDir: "../dist/pages",
    emptyOutDir: true,
    target,
    // The pages come from the disk through the desktop layer: few files load faster than many.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      output: {
        codeSplitting: {
          // What the start needs of the libraries: the browser reads two files at the same time.
          groups: [{ name: "libraries", tags: ["$initial"], test: /[\\/]node_modules[\\/]/ }],
        },
      },
    },
  },
});
