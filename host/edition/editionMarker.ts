import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Build, Edition } from "../build.ts";
import { log } from "../log.ts";
import { SynchronousAtomicJsonFileWriter } from "../storage/jsonFileWriters.ts";
import { createProductEditionPolicy, type ProductEditionPolicy } from "./editionPolicies.ts";

const MARKER_FILE_NAME = "product-edition.json";
const MARKER_VERSION = 1;

/** The file that remembers which edition of the program was installed first. */
export class ProductEditionMarkerStore {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  read(): Edition | undefined {
    try {
      const { version, edition } = JSON.parse(readFileSync(this.#path, "utf8"));
      const known = edition === "foreign_trade" || edition === "domestic_trade";
      return version === MARKER_VERSION && known ? edition : undefined;
    } catch {
      return undefined;
    }
  }

  write(edition: Edition): void {
    const initializedAt = new Date().toISOString();
    new SynchronousAtomicJsonFileWriter(this.#path).write({
      version: MARKER_VERSION,
      edition,
      initializedAt,
    });
  }
}

/**
 * Decides which edition runs. The one that was installed first stays, even when the other one is installed over it.
 * When the program runs from its sources, the build decides.
 */
export function initializeProductEdition(build: Build, dataDirectory: string): ProductEditionPolicy {
  if (!build.installed) return createProductEditionPolicy(build.edition);
  const marker = new ProductEditionMarkerStore(join(dataDirectory, MARKER_FILE_NAME));
  const installed = marker.read();
  if (!installed) {
    try {
      marker.write(build.edition);
    } catch (error) {
      log("TavoAgent", "The edition could not be noted; the next start tries again:", error);
    }
  }
  return createProductEditionPolicy(installed ?? build.edition);
}
