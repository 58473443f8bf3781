import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Build, Edition } from "../build.ts";
import { log } from "../log.ts";
import { SynchronousAtomicJsonFileWriter } from "../storage/jsonFileWriters.ts";
import { createProductEditionPolicy, type ProductEditionPolicy } from "./editionPolicies.ts";

const MARKER_FILE_NAME = "product-edition.json";
const MARKER_VERSION = 1;

/** Remembers the edition that was installed first. */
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
 * Fixes the edition for this run. The one that was installed first stays, even when a build of the other
 * edition is installed over it; a run from the sources is what its build says.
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
