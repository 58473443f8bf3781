import { createContext } from "react";
import type { FileMentionResolver } from "../files/fileMentions.ts";
import type { SearchResult } from "../sources/searchResults.ts";

export interface MarkdownScope {
  /** The text is still being written: code stays plain, and no name is a link to a file yet. */
  streaming: boolean;
  /** Whose text it is. In the user's, nothing is a link. A stranger's loads, runs and opens nothing of ours. */
  variant?: "assistant" | "user" | "foreign";
  fileMentions?: FileMentionResolver;
  /** The sources that "[1]", "[2]" … in the text stand for. */
  searchResults?: readonly SearchResult[];
  onCitationClick?: (index: number) => void;
  /** The address of a picture that the text names by its place; without one it is looked for in the conversation. */
  pictureAddress?: (source: string) => string | undefined;
  /** Takes over the links to ".md" documents. */
  onDocumentLinkClick?: (target: string) => void;
}

/**
 * What elements of a markdown text depend on besides the text itself. As a context it reaches them without the
 * text being parsed again.
 */
export const MarkdownScope = createContext<MarkdownScope>({ streaming: false });
