import type {
  ChangedElement,
  ElementAction,
  ElementInput,
  SemanticLocator,
} from "../../shared/pageAutomation.ts";
import { describe } from "./descriptions.ts";
import { editText, setValue, takesText, tellOfInput } from "./editing.ts";
import { centre, elementsIn, isChecked, isEnabled, isVisible, requireElement } from "./elements.ts";
import { noteEarlier } from "./entries.ts";
import { keyOf, openConversation } from "./headings.ts";
import { targeted } from "./meaning.ts";
import { isField, nameOf } from "./names.ts";
import { frameNumber, isPdf, shown, shownNext } from "./reading.ts";

/** A dialog that has been answered may take a moment to go. */
const PATIENCE_MS = 1000;
const MODAL = 'dialog:modal, [aria-modal="true"]';

const FOCUSABLE = "a[href], button, input, select, textarea, [tabindex], [contenteditable]";

/** Tells what the element is afterwards, unless the page has taken it away. */
export async function act(
  action: ElementAction,
  target: string | SemanticLocator,
  input: ElementInput = {},
  watch?: "now" | "drawn",
): Promise<ChangedElement> {
  const element = targeted(target) as HTMLElement;
  const frame = watch === "drawn" ? frameNumber() : undefined;
  await carryOut(action, element, input, typeof target === "string" ? target : target.wanted);
  const changed = (element as HTMLLabelElement).control ?? element;
  const line = changed.isConnected ? (describe([changed])[0] ?? "") : "";
  const entry = isField(changed) ? { field: keyOf(changed), conversation: openConversation() } : undefined;
  return { line, entry, shown: frame ? await shownNext(frame) : watch && shown() };
}

async function carryOut(
  action: ElementAction,
  element: HTMLElement,
  { text = "", clear = false, values = [text] }: ElementInput,
  selector: string,
): Promise<void> {
  if (action === "hover") return hover(element);
  requireEnabled(element, selector);
  if (/click|check/.test(action)) await requireUncovered(element, selector);
  if (action === "click") return click(element);
  if (action === "dblclick") {
    centre(element);
    element.dispatchEvent(new MouseEvent("dblclick", { bubbles: true, cancelable: true, detail: 2 }));
    return;
  }
  // Whoever names a label means its field.
  const field = (element as HTMLLabelElement).control ?? element;
  requireEnabled(field, selector);
  if (action === "check" || action === "uncheck") return setChecked(field, action === "check", selector);
  noteEarlier(field);
  if (action === "select" || field instanceof HTMLSelectElement) return select(field, values, selector);
  return enter(field, text, action === "fill" || clear, selector);
}

/** A click, but where the document is a file itself, that is what there is to download. */
export async function startDownload(selector: string): Promise<void> {
  if (!isPdf()) return void (await act("click", selector));
  const link = Object.assign(document.createElement("a"), { href: location.href, download: "" });
  document.body.append(link);
  link.click();
  link.remove();
}

export function drag(source: string, target: string): void {
  const from = requireElement(source, "Drag source not found");
  const to = requireElement(target, "Drag target not found");
  centre(from);
  centre(to);
  const dataTransfer = new DataTransfer();
  const steps: [Element, string][] = [
    [from, "dragstart"],
    [from, "drag"],
    [to, "dragenter"],
    [to, "dragover"],
    [to, "drop"],
    [from, "dragend"],
  ];
  for (const [element, type] of steps) {
    element.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
  }
}

function hover(element: Element): void {
  centre(element);
  for (const type of ["pointerover", "mouseover", "mouseenter", "pointermove", "mousemove"]) {
    sendMouse(element, type, 0);
  }
}

/** With all that the mouse does before: the lists of many components open at its button, and know no click. */
async function click(element: Element): Promise<void> {
  hover(element);
  // A page that refuses the pointer's event gets none of the mouse's.
  const hasMouse = sendMouse(element, "pointerdown", 1);
  if (hasMouse && sendMouse(element, "mousedown", 1))
    element.closest<HTMLElement>(FOCUSABLE)?.focus({ preventScroll: true });
  // Components get ready for the release of the button after they have heard of the press.
  await nextTask();
  sendMouse(element, "pointerup", 0);
  if (hasMouse) sendMouse(element, "mouseup", 0);
  // Drawings have no method for it.
  if (element instanceof HTMLElement) element.click();
  else sendMouse(element, "click", 0);
}

/** False when the page wants nothing more to come of it. */
function sendMouse(element: Element, type: string, buttons: number): boolean {
  const { x, y, width, height } = element.getBoundingClientRect();
  const Event = type.startsWith("pointer") ? PointerEvent : MouseEvent;
  return element.dispatchEvent(
    new Event(type, {
      bubbles: type !== "mouseenter",
      cancelable: true,
      composed: true,
      view: window,
      clientX: x + width / 2,
      clientY: y + height / 2,
      buttons,
      pointerId: 1,
      pointerType: "mouse",
      isPrimary: true,
    }),
  );
}

/** A click on a disabled control, or on something in it, does nothing and says nothing. */
function requireEnabled(element: Element, selector: string): void {
  const control = element.closest("button, input, select, textarea, option, [aria-disabled]") ?? element;
  if (!isEnabled(control)) throw new Error(`Element is disabled: ${selector}`);
}

/** No user could press what lies behind a dialog. */
async function requireUncovered(element: Element, selector: string): Promise<void> {
  const deadline = performance.now() + PATIENCE_MS;
  centre(element);
  for (let dialog = dialogOver(element); dialog; dialog = dialogOver(element)) {
    if (performance.now() > deadline)
      throw new Error(`元素 ${selector} 被对话框“${nameOf(dialog).slice(0, 80)}”挡住，请先处理该对话框。`);
    await scheduler.postTask(() => {}, { delay: 100 });
  }
}

function dialogOver(element: Element): Element | undefined {
  const { x, y, width, height } = element.getBoundingClientRect();
  const top = document.elementFromPoint(x + width / 2, y + height / 2);
  const outer = outsideShadow(element);
  if (!top || top.contains(outer) || outer.contains(top)) return undefined;
  const { clientWidth, clientHeight } = document.documentElement;
  // Behind many dialogs lies a layer that keeps the page from being pressed.
  const isLayer = top.clientWidth >= clientWidth && top.clientHeight >= clientHeight;
  return elementsIn(document).find(
    (each) =>
      each.matches(MODAL) && isVisible(each) && !each.contains(outer) && (isLayer || each.contains(top)),
  );
}

function outsideShadow(element: Element): Element {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? outsideShadow(root.host) : element;
}

/** By a click, as a user does it: many pages listen to nothing else. */
async function setChecked(element: HTMLElement, wanted: boolean, selector: string): Promise<void> {
  if (isChecked(element) === wanted) return;
  await click(element);
  await nextTask();
  if (isChecked(element) !== wanted) {
    throw new Error(`元素 ${selector} 点击后仍${wanted ? "未勾选" : "处于勾选状态"}`);
  }
}

function select(element: Element, wanted: string[], selector: string): void {
  if (!(element instanceof HTMLSelectElement)) throw new Error(`元素 ${selector} 不是下拉框`);
  const options = [...element.options];
  const fits = (option: HTMLOptionElement, value: string) =>
    [option.value, option.text].some((each) => each.toLowerCase() === value.trim().toLowerCase());
  for (const value of wanted) {
    if (options.some((option) => fits(option, value))) continue;
    const choice = options.slice(0, 20).map(({ text }) => text);
    throw new Error(`元素 ${selector} 没有选项“${value}”，可选：${choice.join("、")}`);
  }
  for (const option of options) option.selected = wanted.some((value) => fits(option, value));
  for (const type of ["input", "change"]) element.dispatchEvent(new Event(type, { bubbles: true }));
}

async function enter(element: HTMLElement, text: string, replaces: boolean, selector: string): Promise<void> {
  element.focus();
  if (element.isContentEditable) return editText(element, text, replaces);
  if (!takesText(element)) throw new Error(`元素 ${selector} 不能输入文字`);
  const before = element.value;
  const wanted = replaces ? text : before + text;
  if (!setValue(element, wanted)) {
    throw new Error(`元素 ${selector} 的类型为 ${element.type}，不接受“${wanted}”`);
  }
  tellOfInput(element, text);
  await nextTask();
  // Frameworks put the old text back when the page has not taken the new one.
  if (element.value === before && before !== wanted) throw new Error(`元素 ${selector} 没有接受输入的内容`);
}

/** When the page's own work after an event is done. Its timers may be slowed down. */
function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
