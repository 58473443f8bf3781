import { keyboard, modifiersOf, sendInput } from "./stageParts.ts";

/** What every key has while an input method takes it. */
const INPUT_METHOD_KEY = 229;
/** They stay the window's: the way out of the view for those without a mouse, and full screen. */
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
  // Text that came without a key of its own: an input method's punctuation, an emoji from the system's panel.
  keyboard.addEventListener("beforeinput", (event) => {
    if (event.inputType === "insertCompositionText") return;
    event.preventDefault();
    if (event.inputType === "insertText" && event.data) sendInput({ kind: "text", text: event.data });
  });
}

/** What is half typed goes in as it stands, as it does when a field loses the keyboard. */
export function stopComposing(): void {
  if (!isComposing) return;
  keyboard.blur();
  keyboard.focus({ preventScroll: true });
}

export function hearKey(event: KeyboardEvent): void {
  const { key, code, keyCode, repeat, location } = event;
  if (event.isComposing || keyCode === INPUT_METHOD_KEY || key === "Dead") return;
  if (key === "F6") keyboard.blur();
  // Left alone, a paste comes back as an event with the clipboard's content.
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
  // By its number: on a Russian keyboard the key has another letter.
  const isV = keyCode === "V".charCodeAt(0);
  return ((ctrlKey || metaKey) && !altKey && isV) || (shiftKey && key === "Insert");
}

function textOf(event: KeyboardEvent): string {
  // Windows reports the right Alt key, which types "@" and "€", as Control and Alt.
  const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState("AltGraph");
  if (isCommand) return "";
  if (event.key === "Enter") return "\r";
  return [...event.key].length === 1 ? event.key : "";
}
