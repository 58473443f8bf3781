/** The conversation as it is embedded in the exported page. */
export interface PageData {
  title: string;
  createdAt?: number;
  messages?: PageMessage[];
  pictures?: PagePicture[];
}

/** A picture file that a message's text refers to. */
export interface PagePicture {
  /** The `src` that the Markdown renderer gives the picture, by which the page finds it. */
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

/** The functions that the exported page's two libraries put into its global scope for the viewer script. */
export interface PageLibraries {
  renderMarkdown(text: string): string;
  highlightCode(element: HTMLElement): void;
}
