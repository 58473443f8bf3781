import { keyboard, modifiersOf, sendInput } from "./stageParts.ts";

/** The `keyCode` of every key that an input method takes for itself. */
const INPUT_METHOD_KEY = 229;
/** Keys that the window handles, not the web page: F6 leaves the web view without a mouse, F11 is full screen. */
const windowKeys = new Set(["F6", "F11"]);

let isComposing = false;

export function startTyping(): void {
  keyboard.addEventListener("compositionstart", () => {
    isComposing = true;
  });
  keyboard.addEventListener("compositionupdate", ({ data }) => sendInput({ kind: "compose", text: data }));
  keyboard.addEventListener("compositionend", ({ data }) => {
    isComposing = false;
    keyboard.value = "";
    sendInput(data ? { kind: "text", text: data } : { kind: "compose", text: "" });
  });
  // Some text comes without a key event: an input method's punctuation, or an emoji from the system's panel.
  keyboard.addEventListener("beforeinput", (event) => {
    if (event.inputType === "insertCompositionText") return;
    event.preventDefault();
    if (event.inputType === "insertText" && event.data) sendInput({ kind: "text", text: event.data });
  });
}

/** Enters a word that is still being composed as it stands, as a text field does when it loses the keyboard. */
export function stopComposing(): void {
  if (!isComposing) return;
  keyboard.blur();
  keyboard.focus({ preventScroll: true });
}

export function hearKey(event: KeyboardEvent): void {
  const { key, code, keyCode, repeat, location } = event;
  if (event.isComposing || keyCode === INPUT_METHOD_KEY || key === "Dead") return;
  if (key === "F6") keyboard.blur();
  // The key of a paste is left to the browser, which then sends a `paste` event with the clipboard's content.
  if (windowKeys.has(key) || isPaste(event) || (event.altKey && key === "F4")) return;
  event.preventDefault();
  const down = event.type === "keydown";
  sendInput({
    kind: "key",
    down,
    key,
    code,
    keyCode,
    repeat,
    location,
    modifiers: modifiersOf(event),
    text: textOf(event),
  });
}

function isPaste({ key, keyCode, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  // Compares the key code, since the V key types another letter on a Russian keyboard.
  const isV = keyCode === "V".charCodeAt(0);
  return ((ctrlKey || metaKey) && !altKey && isV) || (shiftKey && key === "Insert");
}

function textOf(event: KeyboardEvent): string {
  // Windows reports AltGr, the right Alt key that types "@" and "€", as Ctrl and Alt.
  const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState("AltGraph");
  if (isCommand) return "";
  if (event.key === "Enter") return "\r";
  return [...event.key].length === 1 ? event.key : "";
}
