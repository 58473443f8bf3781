// What the host exchanges with the scripts that draw above a window's page: about child frames, and about the stage,
// where the picture of a web view is drawn.
import type { Rectangle } from "./Rectangle.ts";
import type { PastedContent, Picker, ViewQuestion } from "./webViews.ts";

export interface FramePlacement {
  id: number;
  bounds: Rectangle;
  visible: boolean;
  /** An address that the frame has to load now. */
  url?: string;
  /** The frame has to take the keyboard focus now. */
  focus?: boolean;
}

/**
 * `showing` changes whenever another view comes onto the stage, so that a late message about one view is never taken
 * for the next one's.
 */
export type StageMessage = StageNews & { showing: number };

export type StageNews =
  | { kind: "place"; bounds: Rectangle | undefined }
  | { kind: "focus" }
  | Picture
  | StageHint
  | { kind: "question"; id: number; question: ViewQuestion }
  | { kind: "withdraw"; id: number };

export interface Picture {
  kind: "picture";
  /** Grows with each picture, so that an old one can be recognised. */
  number: number;
  format: "jpeg" | "png";
  /** The bytes of the picture in Base64. */
  data: string;
}

/**
 * What a picture of the page can't show, such as the mouse pointer and open lists. Places are in CSS pixels from the
 * stage's corner.
 */
export type StageHint =
  | { kind: "pointer"; cursor: string; tooltip: string }
  | { kind: "caret"; place: Rectangle }
  | { kind: "copy"; text: string; html: string }
  | { kind: "picker"; picker: Picker; place: Rectangle; zoom: number };

/** The pressed modifier keys as a sum, as in the DevTools protocol: Alt 1, Control 2, Meta 4, Shift 8. */
type Modifiers = number;

export type StageInput =
  | {
      kind: "mouse";
      type: "mousePressed" | "mouseReleased" | "mouseMoved" | "mouseWheel";
      x: number;
      y: number;
      modifiers: Modifiers;
      button: "none" | "left" | "middle" | "right" | "back" | "forward";
      buttons: number;
      clickCount: number;
      deltaX?: number;
      deltaY?: number;
    }
  | KeyInput
  | { kind: "compose"; text: string }
  | { kind: "text"; text: string }
  | { kind: "paste"; content: PastedContent }
  | { kind: "drop"; x: number; y: number; paths: string[] }
  /** What the user has chosen in a picker: a value, the index of a list's entry, or the paths of files. */
  | { kind: "picked"; value: string | number | string[] };

export interface KeyInput {
  kind: "key";
  down: boolean;
  key: string;
  code: string;
  keyCode: number;
  modifiers: Modifiers;
  /** The text that the key types. */
  text: string;
  repeat?: boolean;
  location?: number;
}
