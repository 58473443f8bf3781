/*
 * Runs a reading and a filling tool against a fake view whose user is still typing, and records
 * when each script reaches the page.
 */
import { expect, test } from "vitest";
import { Signal } from "../../../../shared/Signal.ts";
import { type EmbeddedBatch, EmbeddedBrowserAutomation } from "./EmbeddedBrowserAutomation.ts";

test("while the user types in the agent's page, the agent reads there, and fills in nothing", async () => {
  let keysToCome = 3;
  const done: string[] = [];
  const view = {
    isLeaving: false,
    crashed: new Signal(),
    // Each check for a pause uses up one key: three polls see fresh input, the fourth sees
    // negative infinity and lets the fill go on.
    get lastUse() {
      return keysToCome-- > 0 ? performance.now() : Number.NEGATIVE_INFINITY;
    },
    async evaluate() {
      done.push(keysToCome > 0 ? "while he types" : "afterwards");
      // Without `isEarly`, the document counts as complete.
      return { value: "" };
    },
  };
  const tab = {
    page: async () => ({ tabId: "a", view }),
    isUsersPage: () => false,
    notePage: () => {},
    takeFiles: async () => [],
    takeAnsweredDialogs: () => [],
  };
  const { signal } = new AbortController();
  const batch = { tab, script: "", signal } as unknown as EmbeddedBatch;
  const automation = new EmbeddedBrowserAutomation(batch);
  for (const name of ["read", "fill"]) {
    const answer = await automation.invoke(`agent_browser_${name}`, {
      selector: "#quantity",
      text: "600",
    } as never);
    // `invoke` turns thrown errors into answers, so a failure would otherwise go unnoticed here.
    expect(answer).toMatchObject({ isError: false });
  }
  expect(done).toEqual(["while he types", "afterwards"]);
});
