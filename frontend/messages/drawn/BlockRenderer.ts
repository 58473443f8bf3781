/** How one kind of fenced block is drawn. Each function gets the element that holds the drawing. */
export interface BlockRenderer {
  /** The language under which the source is shown as code. */
  fallbackLanguage: string;
  /** The drawing gets no frame and no title, so that it looks like a part of the answer. */
  seamless?: boolean;
  /** How long the code must stay the same before it is rendered. */
  debounceMs: number;
  /** How long to wait before a failure is shown: the code may change meanwhile, and then be drawn after all. */
  errorSettleMs: number;
  /** In pixels. A taller drawing is folded. */
  maxHeight: number;
  /** The markup of an earlier rendering of the same code, which can be shown at once. */
  cached?(code: string): string | undefined;
  /** Draws a first version until `render` has run. False when the code has nothing to show yet. */
  preview?(code: string, container: HTMLElement): boolean;
  /** Gives the markup to show, or nothing when it has drawn into the container itself. */
  render(code: string, container: HTMLElement): Promise<string | undefined>;
  cleanup?(container: HTMLElement): void;
  /** A Base64 data URL of a PNG or an SVG; nothing when no picture could be made. */
  captureImage(code: string, container: HTMLElement): Promise<string | undefined>;
  buildFullscreenHtml(code: string, container: HTMLElement): string;
}
