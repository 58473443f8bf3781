import { cmac } from "@noble/ciphers/aes.js";
import { bytesToHex, utf8ToBytes } from "@noble/ciphers/utils.js";

/**
 * Makes a key that opens a single file at "/fs/preview". An address carries this key and never the API's token: a PDF
 * can send its own address to anybody, and text copied from a document takes the addresses of its pictures along.
 */
export function previewKey(path: string, apiToken: string): string {
  return bytesToHex(cmac(utf8ToBytes(path), utf8ToBytes(apiToken.padEnd(32).slice(0, 32))));
}
