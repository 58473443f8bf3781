import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { createPacResolver } from "pac-resolver";
import { QuickJS } from "quickjs-wasi";
import { answerAside } from "../../runtime/aside/runAside.ts";

export interface ProxyQuestion {
  script: string;
  address: string;
}

/**
 * Runs a proxy script in a sandbox, from which it reaches nothing of this computer: anybody in the network may have
 * written it.
 */
answerAside(async ({ script, address }: ProxyQuestion) => {
  const wasm = await readFile(fileURLToPath(import.meta.resolve("quickjs-wasi/quickjs.wasm")));
  return createPacResolver(await QuickJS.create({ wasm }), script)(address);
});
