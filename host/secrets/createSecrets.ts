import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { openStringEncryption } from "../../desktop/system/StringEncryption.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { log } from "../log.ts";
import { SecretStore } from "./SecretStore.ts";
import { secretCommands } from "./secretCommands.ts";

/** A keyring may ask the user to unlock it; the API does not wait that long. */
const KEYRING_WAIT_MS = 2000;

export async function createSecrets(dataDirectory: string): Promise<HostDomain & { secrets: SecretStore }> {
  const opening = openStringEncryption("TavoAgent");
  const keyring = await Promise.race([opening, delay(KEYRING_WAIT_MS, undefined, { ref: false })]);
  const secrets = SecretStore.load(join(dataDirectory, "secrets.json"), keyring);
  if (!keyring) {
    opening
      .then((late) => late && secrets.adoptKeyring(late))
      .catch((error) => log("secrets", "Failed to load again with the keyring:", error));
  }
  return { secrets, commands: secretCommands(secrets) };
}
