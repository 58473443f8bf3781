// These functions run again for each new piece of an answer, whose text may come from anybody. Each goes over the text
// only once, so that no text can make them slow.

/** Cuts out the HTML comments. One that is not closed reaches to the end of the text. */
export function withoutComments(html: string): string {
  let kept = "";
  let from = 0;
  for (let start = html.indexOf("<!--"); start !== -1; start = html.indexOf("<!--", from)) {
    kept += html.slice(from, start);
    const end = html.indexOf("-->", start + 4);
    if (end === -1) return kept;
    from = end + 3;
  }
  return kept + html.slice(from);
}

/** Cuts out the named elements with their content. `unclosed` is the text from the first one that has no end tag. */
export function cutElements(html: string, names: readonly string[]): { kept: string; unclosed: string } {
  const opening = new RegExp(`<(${names.join("|")})(?![\\w:-])`, "gi");
  let kept = "";
  let from = 0;
  for (let start = opening.exec(html); start; start = opening.exec(html)) {
    kept += html.slice(from, start.index);
    const closing = new RegExp(`</${start[1]}\\s*>`, "gi");
    closing.lastIndex = opening.lastIndex;
    if (!closing.test(html)) return { kept, unclosed: html.slice(start.index) };
    from = closing.lastIndex;
    opening.lastIndex = from;
  }
  return { kept: kept + html.slice(from), unclosed: "" };
}

export interface Tag {
  /** The tag's name in lower case. */
  name: string;
  isClosing: boolean;
  /** The text between the tag's name and its ">". */
  attributes: string;
}

/** The tags of HTML that may be cut off: the last one may lack its ">". */
export function* tagsOf(markup: string): Generator<Tag> {
  for (const [, slash, name = "", attributes = ""] of markup.matchAll(
    /<\s*(?:(\/)\s*)?([a-z][\w:-]*)([^>]*)/gi,
  )) {
    yield { name: name.toLowerCase(), isClosing: slash !== undefined, attributes };
  }
}

const words = (list: string) => new Set(list.split(" "));

const VISIBLE_MEDIA_OR_CONTROL_TAG = words(
  "svg canvas img video audio iframe table form input button select textarea details summary progress meter hr",
);
const ATTRIBUTED_LAYOUT_TAG = words(
  "main section article header footer nav div p h1 h2 h3 h4 h5 h6 ul ol li dl figure",
);
/**
 * While HTML is being written, these tags alone are no reason to show a preview: they are empty until their content has
 * arrived.
 */
const EMPTY_AT_FIRST = words("details summary dl");

/** Whether the user would see anything of the markup. Comments, scripts and styles must have been cut out before. */
export function showsSomething(markup: string, ignoredTags?: ReadonlySet<string>): boolean {
  for (const { name, isClosing, attributes } of tagsOf(markup)) {
    if (isClosing || ignoredTags?.has(name)) continue;
    if (VISIBLE_MEDIA_OR_CONTROL_TAG.has(name)) return true;
    if (ATTRIBUTED_LAYOUT_TAG.has(name) && /\b(class|id|style)=/i.test(attributes)) return true;
  }
  return /\S/.test(markup.replace(/<[^>]*>?/g, ""));
}

/** Whether HTML that is still being written is worth a preview. Once it is, it stays so as the text grows. */
export function hasVisibleContent(html: string): boolean {
  return showsSomething(cutElements(withoutComments(html), ["style", "script"]).kept, EMPTY_AT_FIRST);
}

/**
 * Takes out scripts and event handlers, which would disturb a preview that is replaced several times a second. This
 * does not protect the user: the frame's sandbox does.
 */
export function sanitizeForStreaming(html: string, chartPlaceholder: string): string {
  return cutElements(html, ["script", "title"])
    .kept.replace(/\son\w+\s*=\s*("[^"]*"|'[^']*'|[^\s>]+)/gi, "")
    .replace(/\s(href|src)\s*=\s*("\s*javascript:[^"]*"|'\s*javascript:[^']*')/gi, "")
    .replace(
      /<canvas\b([^<>]*)>\s*<\/canvas>/gi,
      (_, attributes) => `<div data-chart-placeholder${attributes}>${chartPlaceholder}</div>`,
    );
}

export function extractScriptUrls(html: string): string[] {
  return [...html.matchAll(/<script\b([^<>]*)/gi)].flatMap(
    ([, attributes = ""]) => /\ssrc\s*=\s*["']([^"']+)["']/i.exec(attributes)?.[1] ?? [],
  );
}
