/** Tags that are never closed cost the converter quadratic time: a hundred thousand stall the host for seconds. */
const MAX_TAGS = 20_000;

const converters = new Map<boolean, (html: string) => string>();

/** The words of a mail that has only HTML. With `links`, each link's address stands behind its words. */
export async function textOfHtml(html: string, { links = false } = {}): Promise<string> {
  const convert = converters.get(links) ?? (await createConverter(links));
  converters.set(links, convert);
  return convert(html.split("<", MAX_TAGS).join("<"));
}

async function createConverter(links: boolean): Promise<(html: string) => string> {
  const { compile } = await import("html-to-text");
  return compile({
    wordwrap: false,
    limits: { maxDepth: 200 },
    selectors: [
      { selector: "img", format: "skip" },
      { selector: "title", format: "skip" },
      { selector: "a", options: { ignoreHref: !links, hideLinkHrefIfSameAsText: true } },
      // Else the cells of a price table run into one number.
      ...["td", "th"].map((selector) => ({ selector, format: "inlineSurround", options: { suffix: " " } })),
      { selector: "tr", format: "block", options: { leadingLineBreaks: 1, trailingLineBreaks: 1 } },
      ...["h1", "h2", "h3", "h4", "h5", "h6"].map((selector) => ({
        selector,
        options: { uppercase: false },
      })),
    ],
  });
}
