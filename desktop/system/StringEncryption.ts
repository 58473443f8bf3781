/**
 * Encrypts short texts with a key that the operating system keeps for this user. Synchronous: the key is
 * fetched once, before the object exists.
 */
export interface StringEncryption {
  encrypt(text: string): Buffer;
  /** Fails for bytes of another key. */
  decrypt(bytes: Buffer): string;
}
