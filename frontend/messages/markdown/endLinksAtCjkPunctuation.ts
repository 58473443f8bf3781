interface MarkdownNode {
  type: string;
  url?: string;
  value?: string;
  children?: MarkdownNode[];
  position?: { start: { offset?: number } };
}

const CJK_PUNCTUATION =
  "\\u2018-\\u201d\\u2026\\u3000-\\u303f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65";
const CONTAINS_PUNCTUATION = new RegExp(`[${CJK_PUNCTUATION}]`);
const ADDRESS = new RegExp(`((?:https?://|www\\.)[^\\s<>${CJK_PUNCTUATION}]+)`, "i");

/**
 * Ends addresses that stand bare in a text where Chinese punctuation begins. By the rules of GitHub's markdown
 * they would run on to the next space, and Chinese has none.
 */
export function endLinksAtCjkPunctuation() {
  return (tree: MarkdownNode, file: { value: unknown }): void => shortenLinks(tree, String(file.value));
}

function shortenLinks(parent: MarkdownNode, source: string): void {
  parent.children = parent.children?.flatMap((node) => {
    const label = node.type === "link" ? node.children?.[0]?.value : undefined;
    if (label !== undefined && CONTAINS_PUNCTUATION.test(label) && isBare(node, source)) {
      return label.split(ADDRESS).flatMap((text, index) => (text ? nodeOf(text, index % 2 === 1) : []));
    }
    shortenLinks(node, source);
    return node;
  });
}

/** Not written as a markdown link, nor in angle brackets. */
function isBare({ position }: MarkdownNode, source: string): boolean {
  const offset = position?.start.offset;
  return offset === undefined || !"[<".includes(source.charAt(offset));
}

function nodeOf(text: string, isAddress: boolean): MarkdownNode {
  const label = { type: "text", value: text };
  if (!isAddress) return label;
  return { type: "link", url: /^http/i.test(text) ? text : `http://${text}`, children: [label] };
}
