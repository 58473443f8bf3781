import type { ElementAction, ElementInput, SemanticLocator } from "../../../../shared/pageAutomation.ts";
import type { KeyModifier } from "../../../../shared/webViews.ts";
import type { BrowserToolInput } from "../browserActions.ts";
import type { AutomatedPage } from "./AutomatedPage.ts";
import { changesBy } from "./changesBy.ts";
import type { EmbeddedTool, PageWorkplace } from "./EmbeddedTool.ts";

const ELEMENT_ACTIONS: ElementAction[] = [
  "click",
  "dblclick",
  "hover",
  "fill",
  "type",
  "check",
  "uncheck",
  "select",
];

/** What can open another page. */
const leadsOn = new Set<ElementAction>(["click", "dblclick", "check", "uncheck", "select"]);

/** What needs to be told what to enter. */
const entries = new Set<ElementAction>(["fill", "type", "select"]);

const modifiers: Record<string, KeyModifier> = {
  ctrl: "control",
  control: "control",
  cmd: "meta",
  command: "meta",
  meta: "meta",
  alt: "alt",
  option: "alt",
  shift: "shift",
};

const otherKeyNames: Record<string, string> = {
  space: " ",
  esc: "Escape",
  return: "Enter",
  del: "Delete",
  up: "ArrowUp",
  down: "ArrowDown",
  left: "ArrowLeft",
  right: "ArrowRight",
};
const KEY_NAMES = [
  ...["Enter", "Escape", "Tab", "Backspace", "Delete", "Insert", "Home", "End", "PageUp", "PageDown"],
  ...["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight", "Shift", "Control", "Alt", "Meta"],
  ...Array.from({ length: 12 }, (_, index) => `F${index + 1}`),
];

/** How each of them names its element. */
const locators: Record<string, (input: BrowserToolInput) => SemanticLocator> = {
  getbyrole: ({ role, name }) => ({ by: "role", wanted: role, ...(name && { name }) }),
  getbytext: ({ text }) => ({ by: "text", wanted: text }),
  getbylabel: ({ label }) => ({ by: "label", wanted: label }),
  getbyplaceholder: ({ placeholder }) => ({ by: "placeholder", wanted: placeholder }),
  getbytestid: ({ testId }) => ({ by: "testId", wanted: testId }),
};

const AGREEMENT =
  /^(?:checkbox|switch|radio) "[^"]*(?:accept|agree|terms|同意|接受|条款|akzeptier|einverstanden|AGB)[^"]*".* checked/i;
const AGREED = "这是替用户同意的：条款还没读就先读，并在回答中告诉用户其中的费用、期限和账期";

/** What a user does with mouse and keyboard. */
export const elementTools: Record<string, EmbeddedTool> = {
  ...Object.fromEntries(
    ELEMENT_ACTIONS.map((action): [string, EmbeddedTool] => [
      action,
      (input, page, place) => actOn(input.selector, action, { ...input, text: input.value }, page, place),
    ]),
  ),

  ...Object.fromEntries(
    Object.entries(locators).map(([name, locate]): [string, EmbeddedTool] => [
      name,
      (input, page, place) => {
        const { subaction, value } = input;
        const action = ELEMENT_ACTIONS.find((each) => each === subaction);
        if (!action) throw new Error(`不支持的 subaction：${subaction}`);
        if (value === undefined && entries.has(action)) throw new Error("该动作需要 value");
        return actOn(locate(input), action, { text: value }, page, place);
      },
    ]),
  ),

  async press({ key: keys, selector }, page, place) {
    const parts = keys === "+" ? [keys] : keys.split("+").flatMap((part) => part.trim() || []);
    const key = keyOf(parts.pop() ?? "");
    const held = parts.map(normalizeModifier);
    place.tab.correspondence.requireSure();
    if (selector) await page.act("focus", selector);
    const press = () => place.tab.following(page.view, () => page.view.pressKey(key, held));
    const { changes } = await changesBy(press, page, place, keys);
    if (Object.keys(changes).length > 0) return { key: keys, ...changes };
    // Enter sends a message on one page, and begins a new line on the next.
    const element = await page.read("focused");
    return { key: keys, ...(element && { element }) };
  },

  async drag({ source, target }, page, place) {
    const { changes } = await changesBy(() => page.act("drag", source, target), page, place);
    return { source, target, ...changes };
  },
};

/** Tells what it has acted on, with what that holds now, and what has come of it. */
async function actOn(
  target: string | SemanticLocator,
  action: ElementAction,
  { text, clear, values }: ElementInput,
  page: AutomatedPage,
  place: PageWorkplace,
): Promise<unknown> {
  const { looks, tab } = place;
  const mayLeave = leadsOn.has(action);
  if (mayLeave) tab.correspondence.requireSure();
  // Afterwards the page may be gone.
  const found = mayLeave ? await page.read("find", target) : undefined;
  if (found) {
    looks.note(found.shown, page);
    tab.correspondence.noteMove(found.conversation);
  }
  const named = typeof target === "string" ? target : (found?.selector ?? target);
  // What leads on may have done so only later.
  const watch = mayLeave ? undefined : place.isLast ? "drawn" : "now";
  const act = async () => {
    const changed = await page.act("act", action, named, { text, clear, values }, watch);
    if (changed?.shown && !page.view.isLeaving) looks.note(changed.shown, page);
    const entry = entries.has(action) ? changed?.entry : undefined;
    if (entry?.conversation)
      tab.correspondence.noteEntry(entry.conversation, entry.field, action === "fill" && !text);
    return changed?.line;
  };
  const { result, changes } = await changesBy(
    () => (mayLeave ? tab.following(page.view, act) : act()),
    page,
    place,
    found?.selector,
  );
  if (action === "fill" || action === "type") page.view.hasEntries = true;
  const element = result || found?.line;
  return { element, ...changes, ...(AGREEMENT.test(element ?? "") && { note: AGREED }) };
}

function normalizeModifier(name: string): KeyModifier {
  const modifier = modifiers[name.toLowerCase()];
  if (!modifier) throw new Error(`不支持的组合键修饰符：${name}`);
  return modifier;
}

/** A name that no key has would be sent, and do nothing. */
function keyOf(name: string): string {
  if ([...name].length === 1) return name;
  const sought = name.trim().toLowerCase();
  const key = otherKeyNames[sought] ?? KEY_NAMES.find((each) => each.toLowerCase() === sought);
  if (!key) throw new Error(`不支持的按键：${name}`);
  return key;
}
