import type { Rectangle } from "../../shared/Rectangle.ts";
import type { StageMessage } from "../../shared/windowLayers.ts";
import { copy, hearPaste } from "./clipboard.ts";
import { hearKey, startTyping, stopComposing } from "./keys.ts";
import { access, desktop, layerHost, layerRoot, placeAt } from "./layerRoot.ts";
import { hearDrag, startMouse } from "./mouse.ts";
import { openPicker, removePicker } from "./pickers.ts";
import { clearPicture, drawPicture } from "./picture.ts";
import { addQuestion, focusQuestion, hearQuestionKey, removeQuestion } from "./questions.ts";
import { current, keyboard, screen, stage } from "./stageParts.ts";
import { layerTexts } from "./texts.ts";

export function startStage(): void {
  layerRoot.append(stage);
  startMouse();
  startTyping();
  access.hearFirst = (event) => {
    if (event.target !== layerHost) return;
    // Keys, pastes and drops that are meant for the web view must not set off those of the window's own page.
    event.stopImmediatePropagation();
    const inView = layerRoot.activeElement === keyboard;
    if (event instanceof DragEvent) hearDrag(event);
    else if (event instanceof KeyboardEvent) (inView ? hearKey : hearQuestionKey)(event);
    else if (event instanceof ClipboardEvent && inView) hearPaste(event);
  };
  desktop.on<StageMessage>("stage", receive);
}

function receive(message: StageMessage): void {
  if (message.showing !== current.showing) begin(message.showing);
  if (message.kind === "picture") void drawPicture(message);
  else if (message.kind === "place") place(message.bounds);
  else if (message.kind === "caret") placeCaret(message.place);
  else if (message.kind === "copy") copy(message);
  else if (message.kind === "picker") openPicker(message);
  else if (message.kind === "question") addQuestion(message.id, message.question);
  else if (message.kind === "withdraw") removeQuestion(message.id);
  else if (message.kind === "pointer") {
    screen.style.cursor = message.cursor;
    screen.title = message.tooltip;
  } else takeKeyboard();
}

/** Gives the web view the keyboard, unless a menu or question was opened while the page loaded: that one keeps it. */
function takeKeyboard(): void {
  if (layerRoot.activeElement instanceof HTMLIFrameElement || focusQuestion()) return;
  keyboard.focus({ preventScroll: true });
}

/** The stage shows another view now. Nothing of the last one stays, and the new one has to ask for the keyboard. */
function begin(showing: number): void {
  stopComposing();
  keyboard.blur();
  current.showing = showing;
  clearPicture();
  removePicker();
  screen.style.cursor = "";
  screen.title = "";
  keyboard.ariaLabel = layerTexts().page;
}

function place(bounds: Rectangle | undefined): void {
  stage.hidden = !bounds;
  if (bounds) placeAt(stage, bounds);
}

function placeCaret({ x, y, height }: Rectangle): void {
  Object.assign(keyboard.style, {
    left: `clamp(0px, ${x}px, 100% - 1px)`,
    top: `clamp(0px, ${y}px, 100% - ${height}px)`,
    height: `${height}px`,
    font: `${height * 0.8}px/${height}px sans-serif`,
  });
}
