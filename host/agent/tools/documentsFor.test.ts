/*
 * Checks which document reads wait for each other and how a failed read is worded. Fake readers
 * take the place of the real one, so each test decides when a read ends or fails.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test } from "vitest";
import { rightsOf } from "../../../shared/runRights.ts";
import type { BackendToolContext, DocumentText } from "./BackendToolSpec.ts";
import { documentsFor } from "./documentsFor.ts";

/**
 * The cast is enough because `documentsFor` takes only `rights` and `textOf` from the context.
 */
const readBy = (kind: "user" | "visitor", textOf: DocumentText) =>
  documentsFor({ rights: rightsOf({ kind }), textOf } as unknown as BackendToolContext);

test("of strangers' documents one is open at a time, and the user waits for none of them", async () => {
  const [open, ends]: [string[], (() => void)[]] = [[], []];
  const textOf = async (file: string) => {
    open.push(file);
    // A read hangs until the test calls its entry in `ends`, so `open` shows which reads have
    // started.
    await new Promise<void>((end) => ends.push(end));
    return file;
  };
  const [first, second] = [readBy("visitor", textOf)("a.xlsx"), readBy("visitor", textOf)("b.xlsx")];
  const own = readBy("user", textOf)("c.xlsx");
  await nextTurn();
  expect(open).toEqual(["a.xlsx", "c.xlsx"]);
  ends[0]?.();
  await first;
  await nextTurn();
  expect(open).toEqual(["a.xlsx", "c.xlsx", "b.xlsx"]);
  // This calls the first `end` again, which does nothing to a settled promise.
  for (const end of ends) end();
  await Promise.all([second, own]);
});

test("who has skills hears which one goes on with a document that has no text", async () => {
  const textOf = async () => Promise.reject(new Error("A scan"));
  await expect(readBy("user", textOf)("a.pdf")).rejects.toThrow('A scan. See the skill "pdf"');
  await expect(readBy("visitor", textOf)("a.pdf")).rejects.toThrow(/scan$/);
});
