/** The height in CSS pixels that `100vh` means for a widget in the chat. */
export const VIEWPORT_HEIGHT = 600;

const getInnerHeight = Object.getOwnPropertyDescriptor(window, "innerHeight")?.get as () => number;

/** The frame's real height. `innerHeight` tells the widget `VIEWPORT_HEIGHT` instead. */
export function frameHeight(): number {
  return getInnerHeight.call(window);
}

/**
 * The number of rules that each style sheet had when its `vh` units were last replaced. Another number means new rules.
 */
const known = new WeakMap<CSSStyleSheet, number>();

/**
 * Makes `vh` units and `innerHeight` independent of the frame's height. The frame is as tall as its content, so content
 * that depends on the frame's height would grow for ever, or stay at zero.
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

/** Returns no rules for a style sheet from another origin, which the browser doesn't let scripts read. */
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
