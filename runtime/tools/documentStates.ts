import { extensionOf } from "../../shared/fileNames.ts";
import { runAside } from "../aside/runAside.ts";
import { skillFor } from "./documentSkills.ts";

const LIMIT = { ms: 10_000, message: "Reading the documents took too long" };
const MOST_KEPT = 100;

/** The cells of each row of a list, by its name, and then its pictures. */
export type Rows = Map<string, string[]>;

/** Behind it stands the checksum. */
export const PICTURE = "picture ";
/** Behind a formula, and before the row in which it stands. */
export const IN_ROW = " in row ";

export const isPicture = (cell: string) => cell.startsWith(PICTURE);
/** Whether a cell depends on its place. */
export const isBound = (cell: string) => isPicture(cell) || cell.startsWith("=");

export interface DocumentState {
  /** A picture that was taken out of a text by mistake often lies in the file still. */
  shown: number;
  held: number;
  rows?: Rows | undefined;
  /** When a workbook was begun. One that is made of another keeps that. */
  created?: string | undefined;
  /** The lines of a letter's header and footer. */
  letterhead?: string[] | undefined;
  /** What is only hidden in a workbook. */
  hidden?: string | undefined;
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
