import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parseServices, type ServiceTable } from "../shared/services.ts";
import { log } from "./log.ts";

export type Edition = "foreign_trade" | "domestic_trade";

export interface Build {
  /** False when the program runs from its sources. */
  installed: boolean;
  /** An installed build that obeys the switches for development. */
  forTests: boolean;
  version: string;
  /** The commit from which an installed build was made. */
  commit?: string;
  edition: Edition;
  /** The program's own folder. */
  program: string;
  /** Folder of the files that ship with the program. */
  resources: string;
  pages: string;
  /**
   * Addresses of the maker's services. They are never read from the data folder: the agent could change them there, and
   * so receive the password that the user types next.
   */
  services: ServiceTable;
  /** Code of the sales representative who is shown to users that have none of their own. */
  defaultAdvisor?: string;
  /** The maker's public key in PEM; an update must bear its signature. */
  updateKey?: string;
}

const programFolder = dirname(import.meta.dirname);

/** An installed build carries the file `build.json` beside the host's folder; a run from the sources does not. */
export function readBuild(folder = programFolder): Build {
  const read = (name: string) => JSON.parse(readFileSync(join(folder, name), "utf8")) as Partial<Build>;
  const version = read("package.json").version ?? "0.0.0";
  let stamp: Partial<Build> | undefined;
  try {
    stamp = read("build.json");
  } catch {
    // There is no `build.json`: the program runs from its sources.
  }
  const { services, refused } = parseServices(stamp?.services ?? {}, process.env);
  for (const name of refused) {
    log("services", `The address of "${name}" counts as not set: it must be https, or http on 127.0.0.1`);
  }
  return {
    installed: stamp !== undefined,
    forTests: stamp?.forTests === true,
    version,
    commit: stamp?.commit,
    edition: stamp?.edition === "domestic_trade" ? "domestic_trade" : "foreign_trade",
    program: folder,
    resources: stamp ? join(folder, "resources") : folder,
    pages: join(folder, "dist", "pages"),
    services,
    defaultAdvisor: stamp?.defaultAdvisor,
    updateKey: stamp?.updateKey,
  };
}
