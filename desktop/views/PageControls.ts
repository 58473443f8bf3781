import type { Protocol } from "devtools-protocol";
import type { Rectangle } from "../../shared/Rectangle.ts";
import type { FrameReport, PastedContent } from "../../shared/webViews.ts";
import type { StageHint, StageInput } from "../../shared/windowLayers.ts";
import { keyEvent, namedKey } from "./keys.ts";
import type { FileChooser, Frame } from "./PageFrames.ts";
import type { View } from "./View.ts";
import type { ViewPage } from "./ViewPage.ts";

/** Browsers let a page use the clipboard or open a popup for this long after a click or key. */
const ACTIVATION_MS = 5000;

type Picked = Extract<StageInput, { kind: "picked" }>["value"];

/**
 * Passes what the user does on a stage to the web page shown there, and the page's cursor, caret, copies and pickers
 * back to the stage.
 */
export class PageControls {
  readonly stop: () => void;
  readonly #view: View;
  readonly #page: ViewPage;
  readonly #scale: () => number;
  #hint: (hint: StageHint) => void;
  #lastAction = Number.NEGATIVE_INFINITY;
  #onPicked: ((value: Picked) => void) | undefined;
  /** Input is passed on in order: a paste takes a moment, and an Enter pressed after it must not arrive first. */
  #turn: Promise<unknown> = Promise.resolve();

  /** `scale` returns how many of the screen's pixels the window has for each CSS pixel. */
  constructor(view: View, page: ViewPage, scale: () => number, hint: (hint: StageHint) => void) {
    this.#view = view;
    this.#page = page;
    this.#scale = scale;
    this.#hint = hint;
    // A handler fails if its frame disappears meanwhile. There is nothing left to do then.
    const stops = [
      page.frames.reported.on(({ frame, report }) => this.#pass(frame, report).catch(() => {})),
      page.frames.fileChooserOpened.on((chooser) => this.#chooseFiles(chooser).catch(() => {})),
    ];
    this.stop = () => {
      for (const stop of stops) stop();
      this.#hint = () => {};
    };
  }

  take(input: StageInput): void {
    if (input.kind === "key" || (input.kind === "mouse" && input.clickCount > 0)) {
      this.#lastAction = performance.now();
      this.#view.used.emit();
    }
    if (isEntry(input)) this.#page.navigation.noteUserEntry();
    this.#turn = this.#turn.then(() => this.#dispatch(input)).catch(() => {});
  }

  async #dispatch(input: StageInput): Promise<void> {
    const { session } = this.#page;
    switch (input.kind) {
      case "mouse": {
        const { kind, deltaX = 0, deltaY = 0, ...event } = input;
        const { zoom } = this.#view;
        const deltas = { deltaX: deltaX / zoom, deltaY: deltaY / zoom };
        return session.post("Input.dispatchMouseEvent", { ...event, ...this.#inPicture(input), ...deltas });
      }
      case "key":
        return session.post("Input.dispatchKeyEvent", keyEvent(input));
      case "compose": {
        const { text } = input;
        return session.post("Input.imeSetComposition", {
          text,
          selectionStart: text.length,
          selectionEnd: text.length,
        });
      }
      case "text":
        return session.post("Input.insertText", { text: input.text });
      case "paste":
        return this.#paste(input.content);
      case "drop": {
        const data = { items: [], files: input.paths, dragOperationsMask: 1 };
        for (const type of ["dragEnter", "dragOver", "drop"]) {
          await session.send("Input.dispatchDragEvent", { type, data, ...this.#inPicture(input) });
        }
        return;
      }
      case "picked":
        return this.#onPicked?.(input.value);
    }
  }

  #inPicture({ x, y }: { x: number; y: number }): { x: number; y: number } {
    const factor = this.#scale() / this.#page.surface.density;
    return { x: x * factor, y: y * factor };
  }

  /** The content comes with the input, because the headless browser has a clipboard of its own, not the user's. */
  async #paste(content: PastedContent): Promise<void> {
    const { frames, session } = this.#page;
    const frame = await frames.withKeyboard();
    const inserts = (frame && (await frames.call(frame, "paste", content))) ?? true;
    if (inserts && content.text) session.post("Input.insertText", { text: content.text });
  }

  /** Whether the user has just clicked or typed. Only then may a page write to the clipboard or open a picker. */
  get #isActive(): boolean {
    return performance.now() - this.#lastAction < ACTIVATION_MS;
  }

  async #pass(frame: Frame, report: FrameReport): Promise<void> {
    if (report.kind === "pointer") this.#hint(report);
    else if (report.kind === "caret")
      this.#hint({ kind: "caret", place: await this.#onStage(frame, report.place) });
    else if (report.kind === "copy" && this.#isActive) this.#hint(report);
    else if (report.kind === "picker") {
      const { frames, session } = this.#page;
      const { picker } = report;
      // The headless browser has opened the field's popup where nobody sees it, and the popup would swallow the next
      // click. Escape closes it.
      if (picker.kind === "value") session.post("Input.dispatchKeyEvent", keyEvent(namedKey("Escape", [])));
      if (!this.#isActive) return;
      this.#onPicked = (value) => !Array.isArray(value) && frames.call(frame, "picked", value);
      this.#hint({
        kind: "picker",
        picker,
        place: await this.#onStage(frame, report.place),
        zoom: this.#view.zoom,
      });
    }
  }

  async #onStage(frame: Frame, place: Rectangle): Promise<Rectangle> {
    const { x, y, width, height } = await this.#page.frames.locate(frame, place);
    const { zoom } = this.#view;
    return { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom };
  }

  async #chooseFiles({ session, backendNodeId }: FileChooser): Promise<void> {
    if (!this.#isActive) return;
    const { node } = await session.send<Protocol.DOM.DescribeNodeResponse>("DOM.describeNode", {
      backendNodeId,
    });
    // The protocol lists attributes as name, value, name, value.
    const { attributes = [] } = node;
    const attribute = (name: string) =>
      attributes.find((_, index) => index % 2 === 1 && attributes[index - 1] === name);
    this.#onPicked = (files) =>
      Array.isArray(files) && session.post("DOM.setFileInputFiles", { files, backendNodeId });
    this.#hint({
      kind: "picker",
      picker: {
        kind: "files",
        multiple: attribute("multiple") !== undefined,
        folder: attribute("webkitdirectory") !== undefined,
        accept: attribute("accept") ?? "",
      },
      place: { x: 0, y: 0, width: 1, height: 1 },
      zoom: 1,
    });
  }
}

/**
 * Whether the input may leave something unsaved in the page. A space may only scroll, and Enter usually submits. A
 * chosen file counts, since it may still have to be uploaded.
 */
function isEntry(input: StageInput): boolean {
  if (input.kind === "key") return input.down && input.text.trim() !== "";
  if (input.kind === "picked") return Array.isArray(input.value);
  return input.kind === "text" || input.kind === "paste" || input.kind === "drop";
}
