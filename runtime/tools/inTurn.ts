import { findRealPath } from "../files/findRealPath.ts";

/** By file: settles when nobody who has asked up to now is at work on it any more. */
const turns = new Map<string, Promise<unknown>>();

/** Has the tools of all conversations change a file one after the other: between reading and writing nobody may come in. */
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
