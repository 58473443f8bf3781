import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

/**
 * The files below a folder that hold one of these secrets, as it is or written in a common way. `except` are names
 * right below the folder.
 */
export function filesHolding(secrets: string[], folder: string, except: string[] = []): string[] {
  const needles = secrets.flatMap(formsOf);
  const search = (place: string): string[] =>
    (unlessGone(() => readdirSync(place, { withFileTypes: true })) ?? []).flatMap((entry) => {
      const path = join(place, entry.name);
      if (place === folder && except.includes(entry.name)) return [];
      if (entry.isDirectory()) return search(path);
      const content = entry.isFile() ? unlessGone(() => readFileSync(path)) : undefined;
      return needles.some((needle) => content?.includes(needle)) ? [path] : [];
    });
  return search(folder);
}

function formsOf(secret: string): Buffer[] {
  const base64 = [0, 1, 2].flatMap((bytesBefore) => {
    const text = Buffer.from("x".repeat(bytesBefore) + secret).toString("base64");
    // The characters at both ends also depend on what stands beside the secret.
    const own = text.slice(bytesBefore && 4, -4);
    return [own, own.replaceAll("+", "-").replaceAll("/", "_")];
  });
  const texts = [secret, encodeURIComponent(secret), ...base64];
  return [...texts.map((text) => Buffer.from(text)), Buffer.from(secret, "utf16le")];
}

/** A running program removes some of its files. */
function unlessGone<Content>(read: () => Content): Content | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
