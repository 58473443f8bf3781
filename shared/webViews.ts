// The records that describe web views. The host, the window's page and the scripts in a browsed page all use them.
import type { Rectangle } from "./Rectangle.ts";

export type KeyModifier = "alt" | "control" | "meta" | "shift";

export const sitePermissions = ["location", "notifications", "camera", "microphone", "clipboard"] as const;
export type SitePermission = (typeof sitePermissions)[number];

/** Something that a web page asks the user. `site` is the page's origin. */
export type ViewQuestion = { site: string } & (
  | { kind: "alert" | "confirm"; message: string }
  | { kind: "prompt"; message: string; proposal: string }
  | { kind: "leave" }
  /** The page wants to print. The user is only told so, since a view can't do it. */
  | { kind: "print" }
  | { kind: "password" }
  | { kind: "permission"; permission: SitePermission }
);

export interface ViewAnswer {
  accepted: boolean;
  /** What the user has typed: the answer to a prompt, or name and password. */
  texts: string[];
}

export interface ListEntry {
  index: number;
  label: string;
  group: string;
  disabled: boolean;
}

/**
 * A form field whose popup the browser draws outside of the page. The picture of the page lacks it, so we draw one of
 * our own.
 */
export type Picker =
  | { kind: "list"; entries: ListEntry[]; selected: number; fontSize: number }
  | { kind: "value"; type: string; value: string; min: string; max: string; step: string }
  | { kind: "files"; multiple: boolean; folder: boolean; accept: string };

export interface PastedContent {
  text: string;
  html: string;
  /** The pasted files. `data` is in Base64. */
  files: { name: string; type: string; data: string }[];
}

/** What our script in a browsed frame tells the host. Places are in the frame's own viewport. */
export type FrameReport =
  | { kind: "title"; title: string }
  | { kind: "icon"; url: string }
  | { kind: "open"; url: string }
  /** The browser has restored what the user had typed in this frame. */
  | { kind: "restored" }
  | { kind: "pointer"; cursor: string; tooltip: string }
  | { kind: "caret"; place: Rectangle }
  | { kind: "copy"; text: string; html: string }
  | { kind: "picker"; picker: Picker; place: Rectangle }
  | { kind: "print" }
  | { kind: "permission"; id: number; permissions: SitePermission[] };

/** What the host can ask of our script in a browsed frame. */
export interface FrameHelper {
  /** The `<iframe>` inside of this frame that has the keyboard focus, if one has. */
  focusedFrame(): object | undefined;
  /**
   * Offers the pasted content to the page. True if the page does not handle it, so that the browser has to insert the
   * text.
   */
  paste(content: PastedContent): boolean;
  picked(value: string | number): void;
  /** `text` is the clipboard's content, if the page asked for it and the user has allowed it. */
  permitted(id: number, text: string | null): void;
  /** Whether the user has typed something in this page that would be lost with it. */
  holdsEntries(): boolean;
}

/** Whether a view may show this address. Only web pages and the blank page are allowed. */
export function isViewAddress(url: string): boolean {
  return /^(https?:|about:blank(?:$|[#?]))/i.test(url);
}
