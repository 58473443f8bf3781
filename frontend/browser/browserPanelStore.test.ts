/*
 * Checks the panel store against a stubbed host bridge, so that the order of events and answers is
 * in the hands of each test. `emit` plays the host's events, and `answers` holds the open calls in
 * the order in which they were made. The store and the badge counts are module-wide, so both are
 * reset before each test, and `initialize` then leaves conversation `a` active at revision 5.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BrowserPanelSnapshot, WorkbenchTab } from "../../shared/browserPanel.ts";
import { useNoticeBadgeStore } from "../shell/notices/noticeBadgeStore.ts";
import { useBrowserPanelStore } from "./browserPanelStore.ts";

const store = () => useBrowserPanelStore.getState();

function snapshot(conversationId: string, revision: number, tabs = 0): BrowserPanelSnapshot {
  const workbenchTabs = Array.from({ length: tabs }, (_, id) => ({ id: `${id}` }) as WorkbenchTab);
  return { ...useBrowserPanelStore.getInitialState().snapshot, conversationId, revision, workbenchTabs };
}

/** The host's end of the bridge: the test says when each call is answered, and with what. */
let emit: (snapshot: BrowserPanelSnapshot) => void;
let answers: ((snapshot: BrowserPanelSnapshot) => void)[];

beforeEach(async () => {
  useBrowserPanelStore.setState(useBrowserPanelStore.getInitialState());
  useNoticeBadgeStore.getState().clearAll();
  answers = [];
  const later = () => new Promise((resolve) => answers.push(resolve));
  vi.stubGlobal("window", {
    __TAVOAGENT_BROWSER__: {
      onStateChanged: (listener: typeof emit) => {
        emit = listener;
      },
      getState: async () => snapshot("a", 5),
      switchSession: later,
      navigate: later,
    },
  });
  await store().initialize();
});
afterEach(() => vi.unstubAllGlobals());

test("a snapshot never goes back in time", () => {
  emit(snapshot("a", 4, 1));
  expect(store().snapshot).toEqual(snapshot("a", 5));
  // An equal revision is accepted: just a lower one than the stored 5 is dropped.
  emit(snapshot("a", 5, 2));
  expect(store().snapshot).toEqual(snapshot("a", 5, 2));
});

test("only tabs that open out of sight raise a badge", async () => {
  emit(snapshot("a", 6, 1));
  emit(snapshot("b", 7, 1));
  // Still one tab, as at revision 7, so the count for `b` stays at 1.
  emit(snapshot("b", 8, 1));
  // The restored tabs of a conversation that the user opens are announced before the answer.
  const switched = store().setConversation("c");
  emit(snapshot("c", 9, 3));
  answers[0]?.(snapshot("c", 9, 3));
  await switched;
  expect(useNoticeBadgeStore.getState().counts).toEqual({ b: 1 });
});

test("late answers do not bring back a workbench that the user has left", async () => {
  const calls = [
    store().navigate("tab", "example.com"),
    store().setConversation("b"),
    store().setConversation("c"),
  ];
  // The last switch is answered first; afterwards `b` is stored without being shown, and the
  // answer for `a` is ignored.
  answers[2]?.(snapshot("c", 6));
  await calls[2];
  answers[1]?.(snapshot("b", 7));
  answers[0]?.(snapshot("a", 8));
  await Promise.all(calls);
  expect(store()).toMatchObject({ activeConversationId: "c", snapshot: { conversationId: "c" } });
});
