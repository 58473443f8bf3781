import { cmac } from "@noble/ciphers/aes.js";
import { bytesToHex, utf8ToBytes } from "@noble/ciphers/utils.js";

/**
 * Opens one file at "/fs/preview". It stands in addresses, which never carry the API's token: a PDF can send its own to
 * anybody, and what the user copies out of a document takes those of its pictures along.
 */
export function previewKey(path: string, apiToken: string): string {
  return bytesToHex(cmac(utf8ToBytes(path), utf8ToBytes(apiToken.padEnd(32).slice(0, 32))));
}
