// What the host and the layers of a window's page tell each other: about child frames, and about the stage.
import type { Rectangle } from "./Rectangle.ts";
import type { PastedContent, Picker, ViewQuestion } from "./webViews.ts";

export interface FramePlacement {
  id: number;
  bounds: Rectangle;
  visible: boolean;
  /** To be loaded now. */
  url?: string;
  /** It takes the keyboard now. */
  focus?: boolean;
}

/** Every message names the showing that it belongs to, so that nothing of one view ever meets the next. */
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
  /** Rises from picture to picture. */
  number: number;
  format: "jpeg" | "png";
  /** In Base64. */
  data: string;
}

/** What the picture lacks. Places are in CSS pixels from the stage's corner. */
export type StageHint =
  | { kind: "pointer"; cursor: string; tooltip: string }
  | { kind: "caret"; place: Rectangle }
  | { kind: "copy"; text: string; html: string }
  | { kind: "picker"; picker: Picker; place: Rectangle; zoom: number };

/** As the protocol counts them: Alt 1, Control 2, Meta 4, Shift 8. */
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
  /** A value, the index of a list's entry, or paths. */
  | { kind: "picked"; value: string | number | string[] };

export interface KeyInput {
  kind: "key";
  down: boolean;
  key: string;
  code: string;
  keyCode: number;
  modifiers: Modifiers;
  /** What it types. */
  text: string;
  repeat?: boolean;
  location?: number;
}
