import { basename } from "node:path";
import { type DocumentState, IN_ROW, isPicture } from "./documentStates.ts";

const MOST_NAMED = 12;

export interface ChangedFile {
  file: string;
  /** That of a document from before the turn whose content no file has any more. */
  copy: string | undefined;
  /** Others have changed it, too. */
  isDisturbed: boolean;
  /** As the conversation had last made or first seen it. */
  own: DocumentState | undefined;
  /** As the command has found it, if that was not made in this turn. */
  found: DocumentState | undefined;
  now: DocumentState | undefined;
  /** The documents from before the turn that the command has named. */
  sources: { file: string; state: DocumentState | undefined }[];
}

/** What the agent hears of a file that its command has changed: scripts do more than they tell. */
export function notesOnChange({ file, copy, isDisturbed, own, found, now, sources }: ChangedFile): string[] {
  const name = basename(file);
  const before = copy ? `. What it held before is now in ${copy}` : "";
  const notes: string[] = [];
  const lost = rowsTakenBack(own, found, now);
  if (lost)
    notes.push(
      `${name} has lost what somebody else had changed in it. Make these changes again${before}:${lost}`,
    );
  else if (isDisturbed && lost === undefined)
    notes.push(`Somebody else has changed ${name}, too: look whether both changes are there${before}`);
  else if (copy)
    notes.push(
      `What ${name} held before is now in ${copy}. If that is another document, not an earlier state of this one, put it back under the name it had, and give yours another`,
    );
  const { shown = 0, held = 0 } = now ?? {};
  const had = (now && found?.shown) ?? held;
  if (shown < had)
    notes.push(`${name} shows only ${shown} of its ${had} pictures now. Put back what should have stayed`);
  for (const source of sources) {
    const left = leftBehind(source.state, now);
    if (left.length > 0)
      notes.push(`Rows of ${name} have moved without what belongs to them. Put it right now:${listed(left)}`);
    const same = found || !/\.docx$/i.test(file) ? [] : takenOver(source.state, now);
    if (same.length > 0)
      notes.push(
        `${name} still says this, as ${basename(source.file)} does. Correct what is not right here:${listed(same)}`,
      );
  }
  return notes.map((note) => `[${note}]`);
}

function listed(lines: readonly string[]): string {
  const rest = lines.length > MOST_NAMED ? `\n… and ${lines.length - MOST_NAMED} more` : "";
  return (
    lines
      .slice(0, MOST_NAMED)
      .map((line) => `\n${line}`)
      .join("") + rest
  );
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
    if (!is) return `${name}: deleted`;
    return `${name}: ${was ? `${cells(was)} → ` : "new: "}${cells(is)}`;
  });
  return listed(lines);
}

/** What a script that moves rows leaves behind: the pictures beside them, and what their formulas count. */
function leftBehind(before: DocumentState | undefined, now: DocumentState | undefined): string[] {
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

/** The dates, amounts and addresses that a letter or invoice has from the one that it was made of. */
function takenOver(from: DocumentState | undefined, now: DocumentState | undefined): string[] {
  const cells = new Set([...(from?.rows?.values() ?? [])].flat());
  const isFact = (cell: string) => cell.length > 4 && cell.length < 100 && /[\d@]|\b[A-Z]{3}\b/.test(cell);
  return [...new Set([...(now?.rows?.values() ?? [])].flat())].filter(
    (cell) => isFact(cell) && cells.has(cell),
  );
}
