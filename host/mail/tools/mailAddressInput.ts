import { lenient, texts } from "../../../runtime/loop/inputSchema.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { jsonIn } from "../../../shared/looseValues.ts";
import { isSingleAddress } from "../../../shared/mail.ts";

/**
 * Reads mail addresses however a model writes them: as "Marco <marco@firm.com>", with the name in a field of its own,
 * or several in one text.
 */
export const mailAddresses = (description?: string, also: string[] = []) =>
  lenient(texts(description), { also, read: addressesIn });

function addressesIn(written: unknown): string[] {
  const value = (typeof written === "string" && /^\s*[[{]/.test(written) && jsonIn(written)) || written;
  if (Array.isArray(value)) return value.flatMap(addressesIn);
  if (isRecord(value)) return addressesIn(value.address ?? value.email ?? "");
  const listed = String(value ?? "");
  const found: string[] = [];
  let name = "";
  for (const piece of listed.split(/[,;，；、\n]/)) {
    const [, bare = piece.replace(/^\s*mailto:/i, "")] = /<([^<>]*)>\s*$/.exec(piece) ?? [];
    if (isSingleAddress(bare.trim()) && (!name || bare !== piece)) {
      found.push(bare.trim());
      name = "";
    } else if (piece.trim()) {
      // This piece may be the first half of a name with a comma, as in "Weber, Anna <anna@firm.com>".
      name += piece;
    }
  }
  if (name || found.length === 0) throw new Error(`has no mail address in "${(name || listed).trim()}"`);
  return found;
}
