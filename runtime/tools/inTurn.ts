import { findRealPath } from "../files/findRealPath.ts";

/** For each file, a promise that settles when the last change asked for is done. */
const turns = new Map<string, Promise<unknown>>();

/**
 * Lets only one conversation at a time change a file. Otherwise a change that comes between another one's reading and
 * writing would be lost.
 */
export async function inTurn<Result>(file: string, change: () => Promise<Result>): Promise<Result> {
  const key = await findRealPath(file).catch(() => file);
  const result = (turns.get(key) ?? Promise.resolve()).then(change);
  const turn = result.catch(() => {});
  turns.set(key, turn);
  try {
    return await result;
  } finally {
    if (turns.get(key) === turn) turns.delete(key);
  }
}
