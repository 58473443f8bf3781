import axe from "axe-core";
import type { Page } from "playwright-core";

/**
 * What axe-core finds on the screen as it stands, a line for each element: expect it to be empty. `rules` are the only
 * ones to check.
 */
export async function accessibilityFaults(page: Page, within = "body", rules?: string[]): Promise<string[]> {
  // Through the debugger, since the page's policy would refuse a script element.
  await page.evaluate(axe.source);
  return page.evaluate(
    async ({ within, rules }) => {
      // Colours that are still fading in have not got their contrast yet.
      const ending = document
        .getAnimations()
        .filter((each) => each.effect?.getTiming().iterations !== Infinity);
      await Promise.allSettled(ending.map((each) => each.finished));
      // The colours of code are those of the schemes that programmers know.
      const context = { include: within, exclude: [".code-text .token", ".cm-line > span"] };
      const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run(context, {
        iframes: false,
        resultTypes: ["violations"],
        ...(rules ? { runOnly: rules } : { rules: { "label-content-name-mismatch": { enabled: true } } }),
      });
      return violations.flatMap(({ id, impact, nodes }) =>
        nodes.map(({ html, failureSummary }) => `${impact} ${id}: ${html.slice(0, 160)}\n${failureSummary}`),
      );
    },
    { within, rules },
  );
}
