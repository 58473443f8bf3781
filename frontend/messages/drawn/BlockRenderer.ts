/** How one kind of fenced block is drawn. Each function gets the element that holds the drawing. */
export interface BlockRenderer {
  /** The language under which the source is shown as code. */
  fallbackLanguage: string;
  /** Without a frame and a title: it stands in the answer as a part of it. */
  seamless?: boolean;
  /** How long the code must stay the same before it is rendered. */
  debounceMs: number;
  /** How long a failure must stand before it is shown. */
  errorSettleMs: number;
  /** What is taller is folded. */
  maxHeight: number;
  /** The markup of an earlier rendering, which is shown at once. */
  cached?(code: string): string | undefined;
  /** Shows something until the rendering; false when there is nothing to show yet. */
  preview?(code: string, container: HTMLElement): boolean;
  /** Gives the markup to show, or nothing when it has drawn into the container itself. */
  render(code: string, container: HTMLElement): Promise<string | undefined>;
  cleanup?(container: HTMLElement): void;
  /** A Base64 data URL of a PNG or an SVG; nothing when no picture could be made. */
  captureImage(code: string, container: HTMLElement): Promise<string | undefined>;
  buildFullscreenHtml(code: string, container: HTMLElement): string;
}
