import { createContext } from "react";
import type { FileMentionResolver } from "../files/fileMentions.ts";

interface MarkdownScope {
  /** The text is still being written: code stays plain, and no name is a link to a file yet. */
  streaming: boolean;
  fileMentions?: FileMentionResolver;
}

/**
 * What elements of a markdown text depend on besides the text itself. As a context it reaches them without the
 * text being parsed again.
 */
export const MarkdownScope = createContext<MarkdownScope>({ streaming: false });
