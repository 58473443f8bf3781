import { hash } from "node:crypto";
import { copyFile, readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, join, matchesGlob } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Message } from "../models/types.ts";
import { addResults } from "./addResults.ts";
import { isDocument, readStates, stateOf } from "./documentStates.ts";
import { documentsBeside } from "./documentsBeside.ts";
import { filesCopiedBy, filesReplacedBy } from "./filesChangedBy.ts";
import { filesNamedBy } from "./filesNamedBy.ts";
import { KnownFiles, type LeftFiles } from "./KnownFiles.ts";
import { type ChangedFile, rowsTakenBack } from "./notesOnChange.ts";
import { absolutePath } from "./paths.ts";

const LARGEST = 25 * 2 ** 20;

const LONGEST_WAIT_MS = 60_000;

/** More would hold up the command. */
const MOST_MATCHES = 50;

/** Scripts give the files that they move names that only they know, and several may get the same one. */
const MOVING = /\bshutil\.move\b|\bos\.(?:rename|replace)\b|\.rename(?:Sync)?\(/;
const DELETING = /\b(?:rm|del|unlink\w*|remove\w*|rmtree|rmSync|Remove-Item)\b/;

interface Followed<Result> {
  result: Result;
  details: LeftFiles;
  changed: ChangedFile[];
  /** On the workbooks that it has written. */
  notes: string[];
}

interface Work {
  files: readonly string[];
  /** Those of them that the command copies or moves, and where to. */
  copied: readonly string[];
  disturbed: Set<string>;
  /** By file, where its earlier state is kept. */
  copies: Map<string, string>;
}

/** The commands that run now, in all conversations. */
const running = new Set<Work>();

/** Tells the commands that work on a file that somebody else has changed it. They may be about to write over that. */
export async function announceChange(file: string, by?: Work): Promise<void> {
  for (const work of running) {
    if (work === by || !work.files.includes(file)) continue;
    work.disturbed.add(file);
    const copy = work.copies.get(file);
    if (copy) await copyFile(file, copy).catch(() => {});
  }
}

interface FollowOptions {
  cwd: string;
  history: readonly Message[];
  keepCopy: (file: string) => Promise<string>;
  signal: AbortSignal;
}

/**
 * Runs a command, and tells which files it has changed after somebody else, or at the same time: nobody can keep others
 * out of the files that a program works on.
 */
export async function followCommand<Result extends { output: string }>(
  command: string,
  options: FollowOptions,
  run: () => Promise<Result>,
): Promise<Followed<Result>> {
  const copied = await copiedBy(command, options.cwd);
  const replaced = replacedBy(command, options.cwd, copied, true);
  const named = [...replaced, ...copied, ...(await filesNamedBy(command, options.cwd))];
  const beside = isMove(command) ? [...(await documentsBeside(named)).keys()].slice(0, MOST_MATCHES) : [];
  const files = [...new Set([...named, ...beside])];
  const work = await takeTurn({ files, copied }, options.signal);
  try {
    return await follow(work, command, options, run);
  } finally {
    running.delete(work);
  }
}

const isMove = (command: string) => MOVING.test(command) && !DELETING.test(command);

/** Who loads a document and saves it later takes back what another command has saved there meanwhile. */
async function takeTurn(
  { files, copied }: Pick<Work, "files" | "copied">,
  signal: AbortSignal,
): Promise<Work> {
  const documents = files.filter((file) => isDocument(file));
  const isTaken = () => [...running].some((other) => documents.some((file) => other.files.includes(file)));
  const patience = AbortSignal.any([signal, AbortSignal.timeout(LONGEST_WAIT_MS)]);
  while (isTaken() && !patience.aborted) await wait(50);
  const work = { files, copied, disturbed: new Set<string>(), copies: new Map<string, string>() };
  running.add(work);
  return work;
}

async function follow<Result extends { output: string }>(
  work: Work,
  command: string,
  { cwd, history, keepCopy }: FollowOptions,
  run: () => Promise<Result>,
): Promise<Followed<Result>> {
  const { files, copied, disturbed, copies } = work;
  const before = await contentsOf(files);
  const known = new KnownFiles(history);
  await refuseBlindChange(command, { cwd, copied }, before, known);
  const turn = known.ofTurn;
  // Whether a script reads a document or writes over it, only shows afterwards.
  const isEndangered = (file: string) =>
    // What a command of the present turn has made, the next one may change.
    before[file] && isDocument(file) && !turn.hasMade(file, before[file]);
  await Promise.all(files.filter(isEndangered).map(async (file) => copies.set(file, await keepCopy(file))));
  for (const file of files) if (isChangedByOthers(file, before, known)) disturbed.add(file);
  const kept = [...copies].map(([file, copy]) => ({ file, copy }));
  const reading = readStates(Object.fromEntries(kept.map(({ file, copy }) => [copy, before[file] ?? ""])));
  const documents = await documentsBeside(files);
  const result = await run();
  await reading;
  // One that is only moved keeps its time.
  const times = new Set(documents.values());
  const present = [...(await documentsBeside(files))];
  const written = await contentsOf(present.flatMap(([file, time]) => (times.has(time) ? [] : file)));
  // A copy of the user's workbook stays as he has made it.
  const isCopy = (file: string) => Object.values(before).includes(written[file] ?? "");
  const saved = Object.keys(written).filter((file) => !isCopy(file));
  const notes = await addResults(saved, result.output);
  // Scripts put dates and customers into the names of what they make.
  const isNew = (file: string) => !documents.has(file) || turn.hasMade(file);
  const unnamed = saved.filter((file) => !files.includes(file) && isNew(file)).slice(0, MOST_MATCHES);
  const left = await contentsOf([...files, ...unnamed]);
  const changed = [...files.filter((file) => left[file] !== before[file]), ...unnamed];
  for (const file of changed) await announceChange(file, work);
  const earlier = await contentsOf([...copies.values()]);
  await readStates({ ...left, ...earlier });
  const sources = kept.map(({ file, copy }) => ({ file, state: stateOf(earlier[copy]) }));
  const ofTurn = Object.keys(left).filter((file) => !copies.has(file));
  const siblings = ofTurn.map((file) => ({
    file,
    state: stateOf(left[file]),
    isOlder: turn.foundContentOf(file) !== undefined,
  }));
  const taken = changed.map((file) => before[file]);
  const moved = isMove(command) ? await contentsOf(present.map(([file]) => file)) : {};
  const contents = [...Object.values(left), ...Object.values(moved)];
  // What is deleted shall be gone.
  const hasDeleted =
    !isMove(command) && files.filter((file) => left[file]).length < Object.keys(before).length;
  const isLost = ({ file }: { file: string }) =>
    !contents.includes(before[file] ?? "") && (left[file] !== undefined || !hasDeleted);
  const spare = kept.filter((each) => !isLost(each));
  await Promise.all(spare.map(({ copy }) => rm(dirname(copy), { recursive: true, force: true })));
  const own = Object.entries(left).map(([file, hash]) => [
    file,
    changed.includes(file) ? hash : (known.ownContentOf(file) ?? hash),
  ]);
  return {
    result,
    details: {
      left,
      found: before,
      made: changed.filter((file) => {
        const content = left[file];
        return content && !taken.includes(content) && !known.hasFound(file, content);
      }),
      own: Object.fromEntries(own),
    },
    changed: changed.map((file) => ({
      file,
      copy: isLost({ file }) ? copies.get(file) : undefined,
      isDisturbed: disturbed.has(file),
      own: stateOf(known.ownContentOf(file)),
      found: sources.find((source) => source.file === file)?.state,
      foundByTurn: stateOf(turn.foundContentOf(file)),
      now: stateOf(left[file]),
      // What an earlier command of the turn has left behind in the file, this one may put right.
      sources: sources.filter((source) => source.file !== file || !turn.hasMade(file)),
      siblings: siblings.filter((sibling) => sibling.file !== file),
    })),
    notes,
  };
}

/** Fails for a command that would replace, or copy, what the conversation has not seen as it is now. */
async function refuseBlindChange(
  command: string,
  { cwd, copied }: Pick<FollowOptions & Work, "cwd" | "copied">,
  contents: Record<string, string>,
  known: KnownFiles,
): Promise<void> {
  const unseen = replacedBy(command, cwd, copied).find((file) => contents[file] && !known.has(file));
  if (unseen) {
    throw new Error(
      `Not run: ${unseen} is there already, perhaps the user's, and this chat has neither made nor read it. Look into it first, or choose another name`,
    );
  }
  const turn = known.ofTurn;
  const isOutdated = (file: string, by: KnownFiles) =>
    isDocument(file) && isChangedByOthers(file, contents, by);
  const outdated =
    replacedBy(command, cwd, copied, true).find((file) => isOutdated(file, known)) ??
    // What the user has corrected before this turn may be copied, but not what another chat has put there since.
    copied.find((file) => isOutdated(file, turn));
  if (!outdated) return;
  await readStates({ [outdated]: contents[outdated] ?? "" });
  const own = stateOf(known.ownContentOf(outdated));
  const news = rowsTakenBack(own, stateOf(contents[outdated]), own);
  throw new Error(
    `Not run: somebody else has changed ${outdated} since you last saw it. Read it where it lies, in a command of its own, then do your change again on that: copies that you made before are out of date${news ? `. New in it:${news}` : ""}`,
  );
}

function isChangedByOthers(file: string, contents: Record<string, string>, known: KnownFiles): boolean {
  const seen = known.contentOf(file);
  return seen !== undefined && contents[file] !== undefined && seen !== contents[file];
}

/** With the files that names like `Price*.xlsx` stand for. */
async function copiedBy(command: string, cwd: string): Promise<string[]> {
  const files = filesCopiedBy(command).map(async (name) => {
    const file = absolutePath(cwd, name);
    if (!/[*?[]/.test(basename(file))) return file;
    const names = await readdir(dirname(file)).catch(() => []);
    return [file, ...namedLike(file, names).slice(0, MOST_MATCHES)];
  });
  return (await Promise.all(files)).flat();
}

function namedLike(file: string, names: readonly string[]): string[] {
  const matches = names.filter((name) => matchesGlob(name, basename(file)));
  return matches.map((name) => join(dirname(file), name));
}

function replacedBy(command: string, cwd: string, copied: readonly string[], moves = false): string[] {
  // What other conversations have left there, nobody misses.
  const lasting = filesReplacedBy(command, { moves }).filter((name) => !name.startsWith("/tmp/"));
  const names = copied.map((file) => basename(file));
  return lasting.flatMap((name) => {
    const file = absolutePath(cwd, name);
    return [file, ...namedLike(file, names)];
  });
}

/** The hashes of those that can be read, by file. */
export async function contentsOf(files: readonly string[]): Promise<Record<string, string>> {
  const contents = files.map(async (file) => {
    const found = await stat(file).catch(() => undefined);
    const isReadable = found?.isFile() && found.size <= LARGEST;
    const bytes = isReadable ? await readFile(file).catch(() => undefined) : undefined;
    return bytes ? [[file, hash("sha256", bytes)]] : [];
  });
  return Object.fromEntries((await Promise.all(contents)).flat());
}
