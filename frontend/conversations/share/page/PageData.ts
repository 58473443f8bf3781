/** The conversation as the exported page carries it. */
export interface PageData {
  title: string;
  createdAt?: number;
  messages?: PageMessage[];
  pictures?: PagePicture[];
}

/** A file that the texts show by its address. */
export interface PagePicture {
  /** The address, as the renderer gives it. */
  source: string;
  data: string;
  mimeType: string;
}

export interface PageMessage {
  role?: "system" | "user" | "assistant";
  /** Markdown. */
  text?: string;
  images?: { data: string; mimeType?: string; alt?: string }[];
  thinking?: string;
  toolCalls?: PageToolCall[];
}

export interface PageToolCall {
  name: string;
  input: object;
  result?: string;
  error?: string;
}

/** What the page's two libraries put into its global scope for the viewer. */
export interface PageLibraries {
  renderMarkdown(text: string): string;
  highlightCode(element: HTMLElement): void;
}
