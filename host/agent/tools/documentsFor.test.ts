import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test } from "vitest";
import { rightsOf } from "../../../shared/runRights.ts";
import type { BackendToolContext } from "./BackendToolSpec.ts";
import { documentsFor } from "./documentsFor.ts";

test("of strangers' documents one is open at a time, and the user waits for none of them", async () => {
  const [open, ends]: [string[], (() => void)[]] = [[], []];
  const textOf = async (file: string) => {
    open.push(file);
    await new Promise<void>((end) => ends.push(end));
    return file;
  };
  const readBy = (kind: "user" | "visitor") =>
    documentsFor({ rights: rightsOf({ kind }), textOf } as unknown as BackendToolContext);
  const [first, second] = [readBy("visitor")("a.xlsx"), readBy("visitor")("b.xlsx")];
  const own = readBy("user")("c.xlsx");
  await nextTurn();
  expect(open).toEqual(["a.xlsx", "c.xlsx"]);
  ends[0]?.();
  await first;
  await nextTurn();
  expect(open).toEqual(["a.xlsx", "c.xlsx", "b.xlsx"]);
  for (const end of ends) end();
  await Promise.all([second, own]);
});
