import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { openStringEncryption, type StringEncryption } from "../../desktop/system/StringEncryption.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { log } from "../log.ts";
import { putDamagedFileAsideSync } from "../storage/jsonFiles.ts";
import { withFileLock } from "../storage/withFileLock.ts";
import { LocalKey } from "./LocalKey.ts";
import { UnreadableSecretsError } from "./SecretError.ts";
import { SecretStore } from "./SecretStore.ts";
import { secretCommands } from "./secretCommands.ts";

/** How long the start waits for the system's keyring, which may be asking the user to unlock it. */
const KEYRING_WAIT_MS = 2000;

export async function createSecrets(
  dataDirectory: string,
  onKeyringOpened: () => void,
): Promise<HostDomain & { secrets: SecretStore }> {
  const opening = openStringEncryption("TavoAgent");
  const keyring = await Promise.race([opening, delay(KEYRING_WAIT_MS, undefined, { ref: false })]);
  const path = join(dataDirectory, "secrets.json");
  const damagedFiles: string[] = [];
  const putAside = (file: string) => {
    log("secrets", `A damaged file is kept under another name: ${file}`);
    damagedFiles.push(putDamagedFileAsideSync(file));
  };
  replaceDamagedKey(join(dataDirectory, "secrets.key"), path, putAside);
  const secrets = loadSecrets(path, keyring, putAside);
  if (!keyring) {
    opening
      .then((late) => {
        if (!late) return;
        secrets.adoptKeyring(late);
        onKeyringOpened();
      })
      .catch((error) => log("secrets", "Failed to load again with the keyring:", error));
  }
  return { secrets, commands: secretCommands(secrets, damagedFiles) };
}

/**
 * Renames a damaged key file, so that a new key can be made. Secrets that the old key has encrypted become readable
 * again if somebody restores it.
 */
function replaceDamagedKey(keyPath: string, path: string, putAside: (file: string) => void): void {
  if (!LocalKey.isDamaged(keyPath)) return;
  // Looks again under this lock, because another process may just have been writing the key.
  withFileLock(`${path}.lock`, () => {
    if (LocalKey.isDamaged(keyPath)) putAside(keyPath);
  });
}

/**
 * Loads the secrets, and renames a file that is damaged. Without his secrets the user can still work, and enter them
 * again; without a store not even the chat works.
 */
function loadSecrets(
  path: string,
  keyring: StringEncryption | undefined,
  putAside: (file: string) => void,
): SecretStore {
  try {
    return SecretStore.load(path, keyring);
  } catch (error) {
    if (!(error instanceof UnreadableSecretsError)) throw error;
    log("secrets", error.message);
    putAside(error.path);
    return loadSecrets(path, keyring, putAside);
  }
}
