import { createHash } from "node:crypto";
import { hostname, userInfo } from "node:os";

const SALT = "tavoagent-secrets-1";

/** The key of the first version of the secrets file. It can be guessed, so it is only used to read such files. */
export function legacyMachineKey(): Buffer {
  const machine = [hostname(), process.platform, process.arch, userInfo().username].join("\0");
  return createHash("sha256").update(SALT).update(machine).digest();
}
