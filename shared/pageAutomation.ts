// What the agent's browser tool can have done inside a page. `bridge/pageAutomation/` does it, the host asks for it.
import type { Rectangle } from "./Rectangle.ts";

/** Given to an element when the agent is first told of it, and kept: "e1" and so on. */
export const REFERENCE_ATTRIBUTE = "data-tavo-agent-ref";

/** With "@" or without. */
export function isElementReference(selector: string | undefined): selector is string {
  return /^@?e\d+$/i.test(selector ?? "");
}

/** A selector is a reference, with "@" or without, or CSS. Where nothing fits it, each of these fails. */
export interface PageAutomation {
  /** Of a long page the first part. `after` is the element with which another one has ended. */
  snapshot(interactive: boolean, rootSelector?: string, after?: string): string;

  /** Fails unless the page has exactly one such element. */
  find(target: string | SemanticLocator): FoundElement;
  /** Fails unless the element has taken it. `watch`: answers what the page shows then, too, or once it has drawn it. */
  act(
    action: ElementAction,
    target: string | SemanticLocator,
    input?: ElementInput,
    watch?: "now" | "drawn",
  ): Promise<ChangedElement>;
  startDownload(selector: string): Promise<void>;
  focus(selector: string): void;
  /** The field that takes what is typed, as a snapshot lists it. Empty when none does. */
  focused(): string;
  /** What the agent has entered in other rows than that of a button, or of a key. */
  entriesBeside(pressed: string): Entry[];
  /** Those whose fields show again what stood there before. */
  undone(entries: Entry[]): string[];
  /** Those that have not been sent: a press in a row, after which the page has sent something, has sent that row alone. */
  waiting(entries: Entry[], pressed: string): string[];
  /** The words over the field for letters, or over the form, such as the buyer's name. Empty where there are none. */
  openConversation(): string;
  fieldNames(): string[];
  drag(source: string, target: string): void;

  exists(selector: string): boolean;
  readyState(): string;
  showsText(text: string): boolean;
  shown(): ShownPage;
  /** As the next frame shows it. */
  shownNext(): Promise<ShownPage>;

  /** Without a selector, of the whole page. */
  text(selector?: string): string;
  html(selector: string): string;
  attribute(selector: string, name: string): string | null;
  /** False when there is no such element. */
  isInState(selector: string, state: ElementState): boolean;

  /** With a selector as the wheel does over that element. */
  scrollBy(x: number, y: number, selector?: string): { x: number; y: number };
  /** Answers where the element stands in the view then. */
  scrollIntoView(selector: string): Rectangle;
  /** In the document's coordinates. Without a selector, all of the page. */
  captureArea(selector?: string): Rectangle;
  /** Draws a box with its reference around each element that has one, and answers what they are. */
  annotate(): string[];
  removeAnnotations(): void;

  /** The element itself, which only the browser can take on from there. */
  fileInput(selector: string): object;

  readStorage(storage: StorageKind, name?: string): unknown;
  writeStorage(storage: StorageKind, name: string, value: string): unknown;
  clearStorage(storage: StorageKind, name?: string): unknown;
}

export interface ShownPage {
  /** What the user reads there, with what the browser tells her of fields that it refuses. */
  lines: string[];
  /** The number of a timer set just now. The browser counts them, so that it tells whether others were set since the last. */
  timer: number;
}

export type ElementState = "visible" | "enabled" | "checked";
export type StorageKind = "local" | "session";
export type ElementAction = "click" | "dblclick" | "hover" | "fill" | "type" | "check" | "uncheck" | "select";

export interface FoundElement {
  selector: string;
  /** As a snapshot lists it. */
  line: string;
  /** As `openConversation` answers it. */
  conversation: string;
  shown: ShownPage;
}

export interface ChangedElement {
  /** Empty when it is gone. */
  line: string;
  /** Of a field: its name, and the conversation that is open. */
  entry?: { field: string; conversation: string } | undefined;
  shown?: ShownPage | undefined;
}

/** The name of all fields for letters. */
export const LETTER = "";

export interface Entry {
  /** The field's name, and what tells it from its namesakes. */
  place: string;
  earlier: string;
  entered: string;
}

export interface ElementInput {
  text?: string;
  /** Before typing. */
  clear?: boolean;
  /** Values or texts of the options to select. */
  values?: string[];
}

export type SemanticLocator =
  | { by: "role"; wanted: string; name?: string }
  | { by: "text" | "label" | "placeholder" | "testId"; wanted: string };
