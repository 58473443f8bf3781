import { cutElements, showsSomething, type Tag, tagsOf, withoutComments } from "./markup.ts";

type Reason =
  | "empty"
  | "unterminated-comment"
  | "comment-only"
  | "truncated-tag"
  | "unbalanced-tags"
  | "missing-script-target"
  | "no-visible-content"
  | "renderable";

const VOID_TAGS = new Set("area base br col embed hr img input link meta param source track wbr".split(" "));
const UNSEEN_ELEMENTS = ["script", "style", "template", "noscript", "head"];
const LOOKUP = /(querySelector(?:All)?|getElementById)\s*\(\s*(["'`])([^"'`]+)\2\s*\)/g;

/**
 * Decides whether a block of HTML is drawn before the user asks for it. A complete widget is; a block that was cut off,
 * or that only shows a piece of HTML as an example, is not.
 */
export const htmlAutoRenderPolicy = {
  evaluate(source: string): { autoRender: boolean; reason: Reason } {
    const reason = reasonOf(source.trim());
    return { autoRender: reason === "renderable", reason };
  },
};

function reasonOf(source: string): Reason {
  if (!source) return "empty";
  if (source.lastIndexOf("<!--") > source.lastIndexOf("-->")) return "unterminated-comment";
  const code = withoutComments(source).trim();
  if (!code) return "comment-only";
  if (code.lastIndexOf("<") > code.lastIndexOf(">")) return "truncated-tag";
  const { kept: markup, unclosed } = cutElements(code, UNSEEN_ELEMENTS);
  const tags = [...tagsOf(markup)];
  if (unclosed || !areBalanced(tags)) return "unbalanced-tags";
  if (!holdsScriptTargets(code, tags)) return "missing-script-target";
  return showsSomething(markup) ? "renderable" : "no-visible-content";
}

function areBalanced(tags: Tag[]): boolean {
  const open: string[] = [];
  for (const { name, isClosing, attributes } of tags) {
    if (VOID_TAGS.has(name) || attributes.trimEnd().endsWith("/")) continue;
    if (!isClosing) open.push(name);
    else if (open.pop() !== name) return false;
  }
  return open.length === 0;
}

function holdsScriptTargets(code: string, tags: Tag[]): boolean {
  const present = new Set(tags.flatMap(selectorsOf));
  return [...code.matchAll(LOOKUP)].every(([, call, , argument = ""]) => {
    const selector = simpleSelector(call === "getElementById" ? `#${argument}` : argument);
    return selector === undefined || present.has(selector);
  });
}

/**
 * The selector as `selectorsOf` writes it. Undefined for a compound selector: whether its element exists is not
 * checked.
 */
function simpleSelector(written: string): string | undefined {
  const selector = written.trim().toLowerCase();
  if (/^([#.][\w-]+|[a-z][\w-]*)$/.test(selector)) return selector;
  const attribute = /^\[([\w:-]+)(=[^\]]*)?\]$/.exec(selector)?.[1];
  return attribute && `[${attribute}]`;
}

/** The selectors, such as "h1", ".price" or "#total", with which a script can find the tag's element. */
function selectorsOf({ name, attributes }: Tag): string[] {
  const selectors = [name];
  for (const [, key, , value = ""] of attributes
    .toLowerCase()
    .matchAll(/([\w:-]+)(?:\s*=\s*(["'])(.*?)\2)?/gs)) {
    selectors.push(`[${key}]`);
    if (key === "id") selectors.push(`#${value}`);
    if (key === "class") selectors.push(...value.split(/\s+/).map((token) => `.${token}`));
  }
  return selectors;
}
