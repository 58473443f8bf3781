import { contributionsTo } from "../../shell/features/places.ts";

const FILE_LINK_LABEL_PATTERN =
  /\.(pdf|docx?|xlsx?|csv|pptx?|zip|7z|png|jpe?g|webp|gif|svg|txt|md|html?|json|xml|ya?ml)$/i;
const FILE_TARGET_PATTERN = /^(\/|~\/|[a-z]:([/\\]|%5C)|sandbox:|file:)/i;
const DOCUMENT_TARGET_PATTERN = /\.md(#.*)?$/i;

/**
 * Whether a link means a file on the user's disk instead of something inside the program. A model may have made the
 * file up.
 */
export function namesFile(label: string, target: string): boolean {
  return FILE_LINK_LABEL_PATTERN.test(label) || FILE_TARGET_PATTERN.test(target);
}

/**
 * The function that opens a link inside the program. It comes from a feature that knows the target, or else is
 * `onDocumentLinkClick`.
 */
export function openerOf(
  target: string,
  onDocumentLinkClick: ((target: string) => void) | undefined,
): (() => void) | undefined {
  for (const opener of contributionsTo("linkOpeners")) {
    const open = opener(target);
    if (open) return open;
  }
  return onDocumentLinkClick && DOCUMENT_TARGET_PATTERN.test(target)
    ? () => onDocumentLinkClick(target)
    : undefined;
}
