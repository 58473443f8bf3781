import { extensionOf } from "../../shared/fileNames.ts";
import { runAside } from "../aside/runAside.ts";
import { skillFor } from "./documentSkills.ts";

const LIMIT = { ms: 10_000, message: "Reading the documents took too long" };
const MOST_KEPT = 100;
const MOST_NAMED = 12;

/** The cells of each row of a list, by its name, and then its pictures. */
export type Rows = Map<string, string[]>;

/** Behind it stands the checksum. */
export const PICTURE = "picture ";
/** Behind a formula, and before the row in which it stands. */
export const IN_ROW = " in row ";

const isPicture = (cell: string) => cell.startsWith(PICTURE);
/** Whether a cell depends on its place. */
export const isBound = (cell: string) => isPicture(cell) || cell.startsWith("=");

export interface DocumentState {
  /** A picture that was taken out of a text by mistake often lies in the file still. */
  shown: number;
  held: number;
  rows?: Rows | undefined;
}

export const isDocument = (file: string) => Boolean(skillFor(file)) || extensionOf(file) === "csv";

/** What the documents held that commands have seen since the program's start, by their hash. */
const states = new Map<string, DocumentState | undefined>();

export const stateOf = (hash: string | undefined) => states.get(hash ?? "");

/** Has `stateOf` know those of these files that are documents. They are given with their hashes. */
export async function readStates(files: Record<string, string>): Promise<void> {
  const unknown = Object.entries(files).filter(([file, hash]) => isDocument(file) && !states.has(hash));
  if (unknown.length === 0) return;
  const read = await runAside<Record<string, DocumentState | undefined>>(
    new URL("./readDocuments.ts", import.meta.url),
    unknown.map(([file]) => file),
    { limit: LIMIT },
  ).catch(() => undefined);
  for (const [file, hash] of unknown) states.set(hash, read?.[file]);
  for (const hash of [...states.keys()].slice(0, -MOST_KEPT)) states.delete(hash);
}

/** Of what others have changed in a list since `old`, the rows in which `now` still or again holds the old state. */
export function rowsTakenBack(
  old: DocumentState | undefined,
  others: DocumentState | undefined,
  now: DocumentState | undefined,
): string | undefined {
  if (!old?.rows || !others?.rows || !now?.rows) return undefined;
  const lists = [old.rows, others.rows, now.rows];
  const lines = [...new Set([...old.rows.keys(), ...others.rows.keys()])].flatMap((name) => {
    const [was, is, written] = lists.map((rows) => rows.get(name));
    const columns = Array.from({ length: Math.max(was?.length ?? 0, is?.length ?? 0) }, (_, at) => at);
    const cell = (row: string[] | undefined, at: number) => row?.[at]?.replace(/^=.*/s, "=") ?? "";
    const lost = columns.filter(
      (at) => cell(is, at) !== cell(was, at) && cell(written, at) === cell(was, at),
    );
    if (lost.length === 0) return [];
    const cells = (row: string[]) => lost.map((at) => cell(row, at) || "(empty)").join(" | ");
    if (!is) return `\n${name}: deleted`;
    return `\n${name}: ${was ? `${cells(was)} → ` : "new: "}${cells(is)}`;
  });
  const rest = lines.length > MOST_NAMED ? `\n… and ${lines.length - MOST_NAMED} more` : "";
  return lines.slice(0, MOST_NAMED).join("") + rest;
}

/** What a script that moves rows leaves behind: the pictures beside them, and what their formulas count. */
export function leftBehind(before: DocumentState | undefined, now: DocumentState | undefined): string[] {
  if (!before?.rows || !now?.rows) return [];
  const [rows, rowsNow] = [before.rows, now.rows];
  const places = Map.groupBy(
    [...rowsNow].flatMap(([name, cells]) => cells.filter(isPicture).map((picture) => ({ name, picture }))),
    ({ picture }) => picture,
  );
  return [...rows].flatMap(([name, cells]) => {
    const row = rowsNow.get(name);
    const isLeft = (cell: string, at: number) => {
      if (isPicture(cell)) {
        const owners = places.get(cell)?.map((place) => place.name) ?? [];
        // A row may have got a new name.
        return !owners.includes(name) && owners.some((owner) => row || rows.has(owner));
      }
      const [formula = "", place] = cell.split(IN_ROW);
      const [formulaNow, placeNow] = row?.[at]?.split(IN_ROW) ?? [];
      return formula === formulaNow && place !== placeNow && /(?<![!$\w])\$?[A-Z]{1,3}\d/.test(formula);
    };
    return cells
      .filter(isLeft)
      .map((cell) => `${name}: ${isPicture(cell) ? "its picture" : cell.split(IN_ROW)[0]}`);
  });
}
