import { createHash } from "node:crypto";

/** Names a file by its content. The chat knows by it the picture that an answer shows, and does not show it twice. */
export function fingerprint(bytes: Buffer): string {
  return createHash("sha256").update(bytes).digest("hex").slice(0, 16);
}
