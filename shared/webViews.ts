// Records of web views that the host, the window's page and the scripts in a browsed page all use.
import type { Rectangle } from "./Rectangle.ts";

export type KeyModifier = "alt" | "control" | "meta" | "shift";

export const sitePermissions = ["location", "notifications", "camera", "microphone", "clipboard"] as const;
export type SitePermission = (typeof sitePermissions)[number];

/** `site` is the origin that asks. */
export type ViewQuestion = { site: string } & (
  | { kind: "alert" | "confirm"; message: string }
  | { kind: "prompt"; message: string; proposal: string }
  | { kind: "leave" }
  /** Only told: a view can't print. */
  | { kind: "print" }
  | { kind: "password" }
  | { kind: "permission"; permission: SitePermission }
);

export interface ViewAnswer {
  accepted: boolean;
  /** What was typed: the prompt's text, or name and password. */
  texts: string[];
}

export interface ListEntry {
  index: number;
  label: string;
  group: string;
  disabled: boolean;
}

/** A control whose popup is no part of a page's picture. */
export type Picker =
  | { kind: "list"; entries: ListEntry[]; selected: number; fontSize: number }
  | { kind: "value"; type: string; value: string; min: string; max: string; step: string }
  | { kind: "files"; multiple: boolean; folder: boolean; accept: string };

export interface PastedContent {
  text: string;
  html: string;
  /** `data` in Base64. */
  files: { name: string; type: string; data: string }[];
}

/** What our script in a browsed frame tells the host. Places are in the frame's own viewport. */
export type FrameReport =
  | { kind: "title"; title: string }
  | { kind: "icon"; url: string }
  | { kind: "open"; url: string }
  /** The browser has brought back what the user had written there. */
  | { kind: "restored" }
  | { kind: "pointer"; cursor: string; tooltip: string }
  | { kind: "caret"; place: Rectangle }
  | { kind: "copy"; text: string; html: string }
  | { kind: "picker"; picker: Picker; place: Rectangle }
  | { kind: "print" }
  | { kind: "permission"; id: number; permissions: SitePermission[] };

/** What the host can ask of that script. */
export interface FrameHelper {
  /** The element of the inner frame that has the keyboard, if one has. */
  focusedFrame(): object | undefined;
  /** Whether the page has left it to the browser to insert the text. */
  paste(content: PastedContent): boolean;
  picked(value: string | number): void;
  /** `text` is the clipboard's, where that was asked for and allowed. */
  permitted(id: number, text: string | null): void;
  /** Whether something that the user has written would go with the document. */
  holdsEntries(): boolean;
}

/** The addresses that a view shows. */
export function isViewAddress(url: string): boolean {
  return /^(https?:|about:blank(?:$|[#?]))/i.test(url);
}
