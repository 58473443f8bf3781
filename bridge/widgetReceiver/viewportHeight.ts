/** What 100 vh are in the chat, in CSS pixels. */
export const VIEWPORT_HEIGHT = 600;

const getInnerHeight = Object.getOwnPropertyDescriptor(window, "innerHeight")?.get as () => number;

/** The frame's real height, whatever height the widget is told. */
export function frameHeight(): number {
  return getInnerHeight.call(window);
}

/** By the number of their rules when these were last gone through. */
const known = new WeakMap<CSSStyleSheet, number>();

/**
 * Makes the widget independent of its frame's height. The frame is as tall as its content: what goes by its height would
 * grow with it for ever, or never get any.
 */
export function fixViewportHeight(): void {
  Object.defineProperty(window, "innerHeight", { value: VIEWPORT_HEIGHT, configurable: true });
  for (const { style } of document.querySelectorAll<HTMLElement>('[style*="vh"]')) fix(style);
  for (const sheet of [...document.styleSheets, ...document.adoptedStyleSheets]) {
    const rules = rulesOf(sheet);
    if (known.get(sheet) === rules.length) continue;
    known.set(sheet, rules.length);
    fixAll(rules);
  }
}

/** Nothing for one from elsewhere that cannot be read. */
function rulesOf(sheet: CSSStyleSheet): ArrayLike<CSSRule> {
  try {
    return sheet.cssRules;
  } catch {
    return [];
  }
}

function fixAll(rules: ArrayLike<CSSRule>): void {
  for (const rule of Array.from(rules)) {
    if (!rule.cssText.includes("vh")) continue;
    if ("style" in rule) fix(rule.style as CSSStyleDeclaration);
    if ("cssRules" in rule) fixAll(rule.cssRules as CSSRuleList);
  }
}

function fix(style: CSSStyleDeclaration): void {
  for (const name of Array.from(style)) {
    const value = style.getPropertyValue(name);
    const fixed = value.replace(
      /(\d*\.?\d+)[dls]?vh\b/g,
      (_, share) => `${(Number(share) * VIEWPORT_HEIGHT) / 100}px`,
    );
    if (fixed !== value) style.setProperty(name, fixed, style.getPropertyPriority(name));
  }
}
