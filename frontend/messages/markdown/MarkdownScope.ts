import { createContext } from "react";
import type { FileMentionResolver } from "../files/fileMentions.ts";
import type { SearchResult } from "../sources/searchResults.ts";

export interface MarkdownScope {
  /** The text is still being written: code stays plain, and no name is a link to a file yet. */
  streaming: boolean;
  /**
   * Who has written the text. In the user's own text nothing is a link. Text from elsewhere ("foreign") may not load
   * pictures, run widgets or open anything inside the program.
   */
  variant?: "assistant" | "user" | "foreign";
  fileMentions?: FileMentionResolver;
  /** The sources that "[1]", "[2]" … in the text stand for. */
  searchResults?: readonly SearchResult[];
  onCitationClick?: (index: number) => void;
  /** The address of a picture that the text names by its path. Without one, the conversation's files are searched. */
  pictureAddress?: (source: string) => string | undefined;
  /** Opens a link to another ".md" document. */
  onDocumentLinkClick?: (target: string) => void;
}

/**
 * What the elements of a markdown text depend on besides the text. Since it is a context, a change reaches them without
 * the text being parsed again.
 */
export const MarkdownScope = createContext<MarkdownScope>({ streaming: false });
