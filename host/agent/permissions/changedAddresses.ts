import { readFile } from "node:fs/promises";
import type { Replacement } from "../../../runtime/loop/Reach.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";

const DAY = /\b\d{4}-\d\d-\d\d\b/g;
/** Of a bank: phone numbers are shorter. */
const ACCOUNT = /\b[A-Z]{2}\d\d(?: ?[A-Z\d]{4}){3}|\d(?:[ -]?\d){13,}/g;
const ADDRESSES = [
  // Accounts and phone numbers
  /\d(?:[ -]?\d){8,}/g,
  // 20457 Hamburg, TX 75201, IP11 3SY, 12 Dock Road, 中兴路88
  /\b\d{5} +\p{Lu}\p{L}+/gu,
  /\b[A-Z]{2},? \d{5}\b/g,
  /\b[A-Z]{1,2}\d[A-Z\d]? \d[A-Z]{2}\b/g,
  /\b\d+\w? (?:\p{Lu}\S+ ){1,3}(?:Street|St|Road|Rd|Avenue|Ave|Lane|Drive)\b/gu,
  /\p{Script=Han}{2}[路街道巷弄] *\d+/gu,
];

interface ChangedAddresses extends Replacement {
  /** Money would go elsewhere. */
  isAccount: boolean;
}

/** The lines in which an address or account takes the place of another, unless the user has named it himself. */
export function changedAddresses({ was, now }: Replacement, said: string[]): ChangedAddresses | undefined {
  const isNew = notIn(was, ...said);
  const isGone = notIn(now);
  const changed = linesOnlyIn(now, was);
  const isAccount = accountsIn(changed).some(isNew);
  // An old account that is still noted beside the new one gets no money either.
  const isReplaced = (address: string) => isGone(address) || (isAccount && accountsIn(address).length > 0);
  const gone = linesWith(linesOnlyIn(was, now), isReplaced);
  const come = linesWith(changed, isNew);
  return gone && come ? { was: gone, now: come, isAccount } : undefined;
}

/** Those that a command brings into files, whose lines it does not tell. */
export async function addressesWritten(
  command: string,
  files: string[],
  said: string[],
): Promise<ChangedAddresses | undefined> {
  const present = await Promise.all(files.map((path) => readFile(path, "utf8").catch(() => "")));
  const isNew = notIn(...present, ...said);
  const now = linesWith(command, isNew);
  return now ? { was: "", now, isAccount: accountsIn(now).some(isNew) } : undefined;
}

function linesOnlyIn(text: string, other: string): string {
  const others = new Set(other.split(/\r?\n/));
  return text
    .split(/\r?\n/)
    .filter((line) => !others.has(line))
    .join("\n");
}

function linesWith(text: string, isMeant: (address: string) => boolean): string {
  const lines = text.split(/\r?\n/).filter((line) => addressesIn(line).some(isMeant));
  return lines.join("; ");
}

export function notIn(...texts: string[]): (address: string) => boolean {
  const isThere = isIn(texts.join("\n"));
  return (address) => !isThere(address);
}

export function isIn(text: string): (address: string) => boolean {
  const all = inOneWord(text);
  return (address) => all.includes(inOneWord(address));
}

const accountsIn = (text: string): string[] => text.replace(DAY, "/").match(ACCOUNT) ?? [];

function addressesIn(line: string): string[] {
  const text = line.replace(DAY, "/");
  return [...mailAddressesIn(text), ...ADDRESSES.flatMap((form) => text.match(form) ?? [])];
}

const inOneWord = (text: string): string => text.toLowerCase().replace(/[\s-]/g, "");
