import { basename } from "node:path";
import { extensionOf } from "../../shared/fileNames.ts";
import { mailAddressesIn } from "../../shared/mailAddresses.ts";
import { type DocumentState, IN_ROW, isBound, isPicture, type Rows } from "./documentStates.ts";
import { lostLines } from "./lostLines.ts";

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
  /** As the turn has found it, if an earlier command has changed it since. */
  foundByTurn: DocumentState | undefined;
  now: DocumentState | undefined;
  /** The documents from before the turn that the command has named. */
  sources: NamedDocument[];
  /** Those that the turn has written itself, such as the other letters of a script. */
  siblings: NamedDocument[];
}

interface NamedDocument {
  file: string;
  state: DocumentState | undefined;
  /** The turn has not made it, but changed it. */
  isOlder?: boolean;
}

/** What the agent hears of a file that its command has changed: scripts do more than they tell. */
export function notesOnChange(changed: ChangedFile): string[] {
  const { file, copy, isDisturbed, own, found, foundByTurn, now, sources, siblings } = changed;
  const name = basename(file);
  const before = copy ? `. What it held before is now in ${copy}` : "";
  const notes: string[] = [];
  const lost = rowsTakenBack(own, found, now);
  // Where somebody has moved the rows, the agent may have written beside them.
  const written = isDisturbed && hasMovedRows(own, found) && rowsTakenBack(found, now, found);
  const yours = written ? `\nYours, perhaps in wrong rows:${written}` : "";
  if (lost)
    notes.push(
      `${name} has lost what somebody else had changed in it. Make these changes again, unless the user wants them undone${before}:${lost}${yours}`,
    );
  else if (isDisturbed) {
    const known = rowsTakenBack(own, found, own);
    const his = known ? `\nHis:${known}` : "";
    notes.push(
      `Somebody else has changed ${name}, too: look whether both changes are there${before}${his}${yours}`,
    );
  } else if (copy)
    notes.push(
      `What ${name} held before is now in ${copy}. If that is another document, not an earlier state of this one, put it back under the name it had, and give yours another`,
    );
  // Who puts some things back has often missed others.
  const isMending = lossOf(foundByTurn, now) < lossOf(foundByTurn, own);
  const former = found ?? (isMending ? foundByTurn : undefined);
  const { shown = 0, held = 0 } = now ?? {};
  const had = (now && former?.shown) ?? held;
  if (shown < had)
    notes.push(`${name} shows only ${shown} of its ${had} pictures now. Put back what should have stayed`);
  const books = sources.map(({ state }) => state).filter((state) => isSameBook(state, now));
  const fixed = [...new Set([former, ...books].flatMap((before) => lostFormulas(before, now)))];
  if (fixed.length > 0)
    notes.push(
      `Formulas in these rows of ${name} are fixed values now, and no longer follow other cells. Put back what should have stayed:${listed(fixed)}`,
    );
  if (now?.hidden && now.hidden !== own?.hidden)
    notes.push(
      `${name} hides this, and whoever gets the file can show it. Take it out before a customer gets the file: ${now.hidden}`,
    );
  for (const source of [...sources, ...siblings.filter(({ isOlder }) => isOlder)]) {
    // Who has moved the rows may have left their pictures and formulas behind.
    const isLeftByOthers = source.file === file && isDisturbed && hasMovedRows(own, found);
    const left = leftBehind(isLeftByOthers ? own : source.state, now);
    if (left.length > 0)
      notes.push(`In ${name}, keep what the user has asked for and put the rest right now:${listed(left)}`);
  }
  const others = [...sources, ...siblings];
  const told = new Set([
    ...(now?.letterhead ?? []),
    ...others.flatMap(({ state }) => letterheadIn(state, now)),
  ]);
  for (const source of others) {
    const areLetters = [file, source.file].every((each) => extensionOf(each) === "docx");
    const isMadeOfIt = areLetters || (extensionOf(file) === "xlsx" && isSameBook(source.state, now));
    // One of the same name is an earlier state that the agent has put back.
    const isNew = !found && basename(source.file) !== name;
    // Letters of one day may well have the same date.
    const asked = { besideTables: !areLetters, namesAlone: siblings.includes(source) };
    const same =
      isMadeOfIt && isNew ? takenOver(source.state, now, asked).filter((line) => !told.has(line)) : [];
    for (const line of same) told.add(line);
    if (same.length > 0)
      notes.push(
        `${name} still says this, as ${basename(source.file)} does. Change what is old or another customer's, and nothing else:${listed(same)}`,
      );
  }
  return [...notes.map((note) => `[${note}]`), rowsGone(name, found && own, former, now).trim()];
}

function hasMovedRows(before?: DocumentState, after?: DocumentState): boolean {
  const names = [...(after?.rows?.keys() ?? [])];
  return [...(before?.rows?.keys() ?? [])].some((name, at) => name !== names[at]);
}

/** Those that others have added are among what `rowsTakenBack` tells. */
function rowsGone(name: string, own?: DocumentState, found?: DocumentState, now?: DocumentState): string {
  if (!found?.rows || !now?.rows) return "";
  const namesIn = (rows: Rows) => [...rows.keys()].filter((row) => !isBound(row));
  const known = namesIn(found.rows).filter((row) => own?.rows?.has(row) ?? true);
  return lostLines(namesIn(now.rows).join("\n"), known.join("\n"), name);
}

/** The name of its row for each. */
function lostFormulas(before: DocumentState | undefined, now: DocumentState | undefined): string[] {
  const count = (cells: string[]) => cells.filter((cell) => cell.startsWith("=")).length;
  return [...(before?.rows ?? [])].flatMap(([name, cells]) => {
    const lost = count(cells) - count(now?.rows?.get(name) ?? cells);
    return Array(Math.max(0, lost)).fill(name);
  });
}

/** How many pictures and formulas are gone. */
const lossOf = (before?: DocumentState, now?: DocumentState) =>
  Math.max(0, (before?.shown ?? 0) - (now?.shown ?? 0)) + lostFormulas(before, now).length;

export function listed(lines: readonly string[]): string {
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
  const owners = lists.flatMap((rows) => [...rows]).filter(([name]) => !isPicture(name));
  const told = (cell: string) => {
    if (!isPicture(cell)) return cell;
    const [owner] = owners.find(([, cells]) => cells.includes(cell)) ?? [];
    return owner ? `the picture of ${owner}` : "a picture";
  };
  const pictures = [old.rows, others.rows].map(
    (rows) => new Set([...rows.values()].flat().filter(isPicture)),
  );
  // Of those, `leftBehind` tells.
  const hasOnlyMoved = (cell: string) => pictures.every((known) => known.has(cell));
  const lines = [...new Set([...old.rows.keys(), ...others.rows.keys()])].flatMap((name) => {
    const [was, is, written] = lists.map((rows) => rows.get(name));
    const columns = Array.from({ length: Math.max(was?.length ?? 0, is?.length ?? 0) }, (_, at) => at);
    const cell = (row: string[] | undefined, at: number) => row?.[at]?.replace(/^=.*/s, "=") ?? "";
    const lost = columns.filter(
      (at) =>
        cell(is, at) !== cell(was, at) &&
        cell(written, at) === cell(was, at) &&
        ![cell(is, at), cell(was, at)].some(hasOnlyMoved),
    );
    if (lost.length === 0) return [];
    const cells = (row: string[]) => lost.map((at) => told(cell(row, at)) || "(empty)").join(" | ");
    if (isPicture(name)) return `${told(name)} in an empty row: ${is ? "new" : "deleted"}`;
    if (!is) return `${name}: deleted`;
    return `${name}: ${was ? `${cells(was)} → ` : "new: "}${cells(is)}`;
  });
  return listed(lines);
}

const nameOfRow = (name: string) => (isPicture(name) ? "an empty row" : name);

/** What a script that moves or picks rows leaves behind: the pictures beside them, and what their formulas count. */
function leftBehind(before: DocumentState | undefined, now: DocumentState | undefined): string[] {
  const rowsBefore: Rows = before?.rows ?? new Map();
  const rows: Rows = now?.rows ?? new Map();
  const places = [...rowsBefore].flatMap(([name, cells]) =>
    cells.filter(isPicture).map((picture) => ({ name, picture })),
  );
  const owners = Map.groupBy(places, ({ picture }) => picture);
  return [...rows].flatMap(([name, cells]) => {
    const was = rowsBefore.get(name);
    return cells.flatMap((cell, at) => {
      const names = owners.get(cell)?.map((owner) => owner.name);
      if (names) {
        // A row may have got a new name.
        const isKnown = was !== undefined || isPicture(name) || names.some((each) => rows.has(each));
        const isWrong = isKnown && !names.includes(name);
        return isWrong ? `${nameOfRow(name)} shows the picture of ${nameOfRow(names[0] ?? "")}` : [];
      }
      const [formula = "", place] = cell.split(IN_ROW);
      const [formulaBefore, placeBefore] = was?.[at]?.split(IN_ROW) ?? [];
      const isLeft =
        formula === formulaBefore && place !== placeBefore && /(?<![!$\w])\$?[A-Z]{1,3}\d/.test(formula);
      return isLeft ? `${name} has moved and still counts ${formula}` : [];
    });
  });
}

const isSameBook = (one?: DocumentState, other?: DocumentState) =>
  one?.created !== undefined && one.created === other?.created;

const namesIn = (text: string) => text.match(/Co\., Ltd|\p{Lu}\p{L}+/gu) ?? [];
const isSentence = (text: string) => (text.match(/ \p{Ll}+/gu) ?? []).length > 2;

function textsOf(state: DocumentState | undefined, besideTables = false): Set<string> {
  const rows = [...(state?.rows?.values() ?? [])];
  const counted = besideTables ? rows.filter((row) => row.filter(Boolean).length < 3) : rows;
  return new Set(counted.flat().filter((cell) => !isBound(cell)));
}

/** A document that stands whole in a longer one is its letterhead. */
function letterheadIn(from: DocumentState | undefined, now: DocumentState | undefined): string[] {
  const [head, all] = [textsOf(from), textsOf(now)];
  return all.size > 2 * head.size && [...head].every((text) => all.has(text)) ? [...head] : [];
}

/** The dates, amounts, addresses and names that a letter or invoice has from the one that it was made of. */
function takenOver(
  from: DocumentState | undefined,
  now: DocumentState | undefined,
  { besideTables = false, namesAlone = false },
): string[] {
  const [before, after] = [textsOf(from, besideTables), textsOf(now, besideTables)];
  const namesOnlyIn = (one: Set<string>, other: Set<string>) =>
    new Set([...one].filter((cell) => !other.has(cell) && !isSentence(cell)).flatMap(namesIn));
  const [former, present] = [namesOnlyIn(before, after), namesOnlyIn(after, before)];
  // "Dear Ms. Ruiz" is left over when the address no longer names her.
  const isLeftOver = (name: string) => former.has(name) && !present.has(name);
  const namesAnother = (cell: string) => {
    const all = namesIn(cell);
    // Before a name stands "Dear" or the like. And a customer may share the "Ltd" of the seller.
    const names = all.slice(Math.min(1, all.length - 1));
    const count = names.filter(isLeftOver).length;
    return count > 0 && 2 * count >= names.length;
  };
  const isFact = (cell: string) => (!namesAlone && /[\d@]|\b[A-Z]{3}\b/.test(cell)) || namesAnother(cell);
  const addresses = namesAlone ? [] : mailAddressesIn([...before].join("\n"));
  // Behind a changed name, too.
  const keepsAddress = (cell: string) => mailAddressesIn(cell).some((each) => addresses.includes(each));
  return [...after].filter(
    (cell) => cell.length > 4 && cell.length < 100 && (before.has(cell) ? isFact(cell) : keepsAddress(cell)),
  );
}
