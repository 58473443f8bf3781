import { contributionsTo } from "../../shell/features/places.ts";

const FILE_LINK_LABEL_PATTERN =
  /\.(pdf|docx?|xlsx?|csv|pptx?|zip|7z|png|jpe?g|webp|gif|svg|txt|md|html?|json|xml|ya?ml)$/i;
const FILE_TARGET_PATTERN = /^(\/|~\/|[a-z]:([/\\]|%5C)|sandbox:|file:)/i;
const DOCUMENT_TARGET_PATTERN = /\.md(#.*)?$/i;

/** A model that names a file this way means one on the user's disk, which may not even be there. */
export function namesFile(label: string, target: string): boolean {
  return FILE_LINK_LABEL_PATTERN.test(label) || FILE_TARGET_PATTERN.test(target);
}

/** What opens a link inside the program: a feature that knows the target, else the owner of the text. */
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
