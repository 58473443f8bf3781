import { readFileSync } from "node:fs";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const { version } = JSON.parse(readFileSync(join(import.meta.dirname, "package.json"), "utf8"));

export default defineConfig({
  root: "frontend",
  plugins: [react(), tailwindcss()],
  envPrefix: "TAVOAGENT_BUILD_",
  define: { "import.meta.env.TAVOAGENT_VERSION": JSON.stringify(version) },
  build: {
    outDir: "../dist/pages",
    emptyOutDir: true,
    target: "chrome120",
    // The pages come from the disk through the desktop layer: few files load faster than many.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 2000,
  },
});
