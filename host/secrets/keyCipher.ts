/*
 * Encrypts and decrypts texts with AES-256 in GCM mode, so that a wrong key or altered bytes cause
 * an error instead of garbled text. Encryption joins the encrypted bytes and the tag into one
 * Base64 text, and decryption splits them again by the fixed tag length.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { SecretError } from "./SecretError.ts";

/** An encrypted text. Both members are in Base64. */
interface KeySealed {
  ciphertext: string;
  iv: string;
}

const ALGORITHM = "aes-256-gcm";
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Encrypts a text. The cipher's authentication tag follows the encrypted bytes. */
export function encryptWithKey(plain: string, key: Buffer): KeySealed {
  // GCM loses its protection if an IV is used twice with one key, so every text gets a new one.
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(ALGORITHM, key, iv);
  const bytes = Buffer.concat([cipher.update(plain, "utf8"), cipher.final(), cipher.getAuthTag()]);
  return { ciphertext: bytes.toString("base64"), iv: iv.toString("base64") };
}

export function decryptWithKey({ ciphertext, iv }: KeySealed, key: Buffer): string {
  const bytes = Buffer.from(ciphertext, "base64");
  // Exactly 16 bytes are valid: that is an empty text with its tag.
  if (bytes.length < TAG_BYTES) throw new SecretError("DECRYPT_FAILED", "truncated entry");
  const decipher = createDecipheriv(ALGORITHM, key, Buffer.from(iv, "base64"), { authTagLength: TAG_BYTES });
  decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
  // `final` throws if the tag doesn't match, on which the store tries the legacy key.
  const plain = Buffer.concat([decipher.update(bytes.subarray(0, -TAG_BYTES)), decipher.final()]);
  return plain.toString("utf8");
}
