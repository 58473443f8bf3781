import type { KeyModifier } from "../../shared/webViews.ts";
import type { KeyInput } from "../../shared/windowLayers.ts";

const modifierBits: Record<KeyModifier, number> = { alt: 1, control: 2, meta: 4, shift: 8 };

/** The old numeric key codes, which many pages and the browser's own text editing still use. */
const keyCodes: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Shift: 16,
  Control: 17,
  Alt: 18,
  Escape: 27,
  " ": 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  Meta: 91,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index])),
};

/**
 * On macOS the system, not the browser, turns these keys into editing commands. Simulated keys don't pass the system,
 * so the command is sent along.
 */
const macCommands: Record<string, string> = {
  "meta a": "selectAll",
  "meta c": "copy",
  "meta x": "cut",
  "meta z": "undo",
  "meta shift z": "redo",
  "meta arrowleft": "moveToLeftEndOfLine",
  "meta arrowright": "moveToRightEndOfLine",
  "meta arrowup": "moveToBeginningOfDocument",
  "meta arrowdown": "moveToEndOfDocument",
  "meta shift arrowleft": "moveToLeftEndOfLineAndModifySelection",
  "meta shift arrowright": "moveToRightEndOfLineAndModifySelection",
  "meta backspace": "deleteToBeginningOfLine",
};

/** The event for pressing a key of which only the name is known. */
export function namedKey(key: string, modifiers: KeyModifier[]): KeyInput {
  const isLetter = /^[a-z]$/i.test(key);
  const isDigit = /^\d$/.test(key);
  const types = modifiers.every((modifier) => modifier === "shift");
  const character = [...key].length === 1 ? key : "";
  return {
    kind: "key",
    down: true,
    key,
    code: isLetter
      ? `Key${key.toUpperCase()}`
      : isDigit
        ? `Digit${key}`
        : key === " "
          ? "Space"
          : character
            ? ""
            : key,
    keyCode: isLetter || isDigit ? key.toUpperCase().charCodeAt(0) : (keyCodes[key] ?? 0),
    modifiers: modifiers.reduce((bits, modifier) => bits | modifierBits[modifier], 0),
    text: types ? (key === "Enter" ? "\r" : character) : "",
  };
}

/** The parameters of "Input.dispatchKeyEvent". */
export function keyEvent({ down, key, code, keyCode, modifiers, text, repeat, location }: KeyInput) {
  const held = (["alt", "control", "meta", "shift"] as const).filter(
    (name) => modifiers & modifierBits[name],
  );
  const command =
    process.platform === "darwin" && down && macCommands[[...held, key.toLowerCase()].join(" ")];
  return {
    type: down ? (text ? "keyDown" : "rawKeyDown") : "keyUp",
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers,
    ...(down && text && { text, unmodifiedText: text }),
    ...(command && { commands: [command] }),
    autoRepeat: repeat,
    location: location === 3 ? 0 : location,
    isKeypad: location === 3,
  };
}
