import type { StageInput } from "../../shared/windowLayers.ts";
import { stopComposing } from "./keys.ts";
import { desktop } from "./layerRoot.ts";
import { current, keyboard, modifiersOf, screen, sendInput } from "./stageParts.ts";

type MouseInput = Extract<StageInput, { kind: "mouse" }>;

const buttonNames = ["left", "middle", "right", "back", "forward"] as const;
let isPressed = false;
let afterRelease: (() => void) | undefined;

export function startMouse(): void {
  // With the pointer captured, a drag that leaves the stage still ends in the web view.
  screen.addEventListener("pointerdown", ({ pointerId }) => screen.setPointerCapture(pointerId));
  screen.addEventListener("mousedown", (event) => {
    event.preventDefault();
    isPressed = true;
    stopComposing();
    // Text that stays selected in the window's own page would be copied in place of the web page's selection.
    if (!keyboard.matches(":focus")) getSelection()?.removeAllRanges();
    keyboard.focus({ preventScroll: true });
    send(event, { type: "mousePressed", button: buttonNames[event.button], clickCount: event.detail || 1 });
  });
  screen.addEventListener("mouseup", (event) => {
    // The mouse's side buttons would take the window's own page back or forward.
    event.preventDefault();
    isPressed = false;
    send(event, { type: "mouseReleased", button: buttonNames[event.button], clickCount: event.detail || 1 });
    afterRelease?.();
    afterRelease = undefined;
  });
  // Pointer events have fractions of a CSS pixel, which a dense screen can show. Mouse events round them.
  screen.addEventListener("pointermove", (event) => {
    const { buttons } = event;
    isPressed = buttons !== 0;
    send(event, { button: buttons & 1 ? "left" : buttons & 2 ? "right" : buttons & 4 ? "middle" : "none" });
  });
  screen.addEventListener("mouseleave", (event) => send(event, { x: -1, y: -1 }));
  screen.addEventListener("contextmenu", (event) => event.preventDefault());
  screen.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      // The wheel with Ctrl would zoom the site inside the headless view browser, where nobody could see or undo that.
      if (!event.ctrlKey) send(event, { type: "mouseWheel", deltaX: event.deltaX, deltaY: event.deltaY });
    },
    { passive: false },
  );
}

/**
 * Runs the action once no mouse button is pressed: a popup that opened earlier would get the button's release in place
 * of the web view.
 */
export function whenReleased(action: () => void): void {
  if (isPressed) afterRelease = action;
  else action();
}

function placeOf({ clientX, clientY }: MouseEvent): { x: number; y: number } {
  const { left, top } = screen.getBoundingClientRect();
  return { x: clientX - left, y: clientY - top };
}

function send(event: MouseEvent, details: Partial<MouseInput>): void {
  const { buttons } = event;
  const modifiers = modifiersOf(event);
  sendInput({
    kind: "mouse",
    type: "mouseMoved",
    button: "none",
    clickCount: 0,
    buttons,
    modifiers,
    ...placeOf(event),
    ...details,
  });
}

/** Files that the user drags in from the system and drops on the web view. */
export function hearDrag(event: DragEvent): void {
  if (!event.dataTransfer?.types.includes("Files")) return;
  event.preventDefault();
  if (event.type !== "drop") return;
  const { showing } = current;
  const place = placeOf(event);
  void Promise.all([...event.dataTransfer.files].map((file) => desktop.pathOf(file))).then((paths) =>
    sendInput({ kind: "drop", ...place, paths: paths.filter(Boolean) }, showing),
  );
}
