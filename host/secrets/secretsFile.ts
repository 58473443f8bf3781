import { replaceFileSync } from "../../runtime/files/atomicFile.ts";
import { readTextSync } from "../storage/jsonFiles.ts";
import { SecretError, UnreadableSecretsError } from "./SecretError.ts";

const FILE_VERSION = 2;
/** Files of this version have no `backend`. They are encrypted with the `legacyMachineKey`. */
export const LEGACY_VERSION = 1;

/** Who keeps the key: the operating system ("safe-storage"), or a file beside the secrets ("local-key"). */
export type SecretBackend = "safe-storage" | "local-key";

/** A secret as it stands in the file, both texts in Base64. `iv` is missing where the system encrypted. */
export interface SealedSecret {
  ciphertext: string;
  iv?: string | undefined;
}

interface SecretsDocument {
  version: number;
  /** Who keeps the key of the entries; missing when that differs between them. */
  backend?: SecretBackend;
  entries: Record<string, string>;
  ivs: Record<string, string> | null;
}

export interface SecretsFile {
  version: number;
  secrets: Map<string, SealedSecret>;
}

/** Undefined when there is no file. */
export function readSecretsFile(path: string): SecretsFile | undefined {
  try {
    const text = readTextSync(path);
    if (text === undefined) return undefined;
    const { version, entries, ivs } = JSON.parse(text) as SecretsDocument;
    if (typeof version !== "number") throw new TypeError("it names no version");
    if (version !== LEGACY_VERSION && version !== FILE_VERSION) {
      throw new SecretError("IO", `unsupported secrets file version ${version}`);
    }
    const secrets = Object.entries(entries).map(([name, ciphertext]): [string, SealedSecret] => [
      name,
      { ciphertext, iv: ivs?.[name] },
    ]);
    return { version, secrets: new Map(secrets) };
  } catch (error) {
    if (error instanceof SecretError) throw error;
    throw new UnreadableSecretsError(path, (error as Error).message);
  }
}

export function writeSecretsFile(
  path: string,
  secrets: Map<string, SealedSecret>,
  backend?: SecretBackend,
): void {
  const all = [...secrets];
  const ivs = all.flatMap(([name, { iv }]) => (iv === undefined ? [] : [[name, iv] as const]));
  const document: SecretsDocument = {
    version: FILE_VERSION,
    ...(backend && { backend }),
    entries: Object.fromEntries(all.map(([name, { ciphertext }]) => [name, ciphertext])),
    ivs: backend === "safe-storage" ? null : Object.fromEntries(ivs),
  };
  replaceFileSync(path, JSON.stringify(document, null, 2));
}
