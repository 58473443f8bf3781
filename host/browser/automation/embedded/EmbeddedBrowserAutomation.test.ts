import { expect, test } from "vitest";
import { Signal } from "../../../../shared/Signal.ts";
import { Correspondence } from "./Correspondence.ts";
import { type EmbeddedBatch, EmbeddedBrowserAutomation } from "./EmbeddedBrowserAutomation.ts";

test("while the user types in the agent's page, the agent reads there, and fills in nothing", async () => {
  let keysToCome = 3;
  const done: string[] = [];
  const view = {
    isLeaving: false,
    unanswered: new Set(),
    awaited: new Set(),
    crashed: new Signal(),
    get lastUse() {
      return keysToCome-- > 0 ? performance.now() : Number.NEGATIVE_INFINITY;
    },
    async call() {
      done.push(keysToCome > 0 ? "while he types" : "afterwards");
      return { value: { lines: [], timer: 0 } };
    },
  };
  const tab = {
    correspondence: new Correspondence(),
    page: async () => ({ tabId: "a", view }),
    siteAnswer: async () => {},
    takeFiles: async () => [],
    noteReferences: () => {},
    takeAnsweredDialogs: () => [],
  };
  const { signal } = new AbortController();
  const batch = { tab, script: "", signal } as unknown as EmbeddedBatch;
  const automation = new EmbeddedBrowserAutomation(batch);
  for (const name of ["read", "fill"]) {
    const input = { selector: "#quantity", value: "600" };
    const answer = await automation.invoke(`agent_browser_${name}`, input as never, false);
    expect(answer).toMatchObject({ isError: false });
    expect(new Set(done.splice(0))).toEqual(new Set([name === "read" ? "while he types" : "afterwards"]));
  }
});
