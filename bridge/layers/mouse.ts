import type { StageInput } from "../../shared/windowLayers.ts";
import { stopComposing } from "./keys.ts";
import { desktop } from "./layerRoot.ts";
import { current, keyboard, modifiersOf, screen, sendInput } from "./stageParts.ts";

type MouseInput = Extract<StageInput, { kind: "mouse" }>;

const buttonNames = ["left", "middle", "right", "back", "forward"] as const;
let isPressed = false;
let afterRelease: (() => void) | undefined;

export function startMouse(): void {
  // A drag that leaves the stage still ends in the view.
  screen.addEventListener("pointerdown", ({ pointerId }) => screen.setPointerCapture(pointerId));
  screen.addEventListener("mousedown", (event) => {
    event.preventDefault();
    isPressed = true;
    stopComposing();
    // A selection left in the window's own page would be what the next copy takes.
    if (!keyboard.matches(":focus")) getSelection()?.removeAllRanges();
    keyboard.focus({ preventScroll: true });
    send(event, { type: "mousePressed", button: buttonNames[event.button], clickCount: event.detail || 1 });
  });
  screen.addEventListener("mouseup", (event) => {
    // The side buttons would take the window's own page back.
    event.preventDefault();
    isPressed = false;
    send(event, { type: "mouseReleased", button: buttonNames[event.button], clickCount: event.detail || 1 });
    afterRelease?.();
    afterRelease = undefined;
  });
  // Pointer events, unlike mouse events, tell the fractions of a CSS pixel that a dense screen has.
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
      // It would zoom the site inside the view browser, where nobody could read or undo that.
      if (!event.ctrlKey) send(event, { type: "mouseWheel", deltaX: event.deltaX, deltaY: event.deltaY });
    },
    { passive: false },
  );
}

/** A popup that opened under a pressed button would take its release away from the view. */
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

/** Files from the system. */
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
