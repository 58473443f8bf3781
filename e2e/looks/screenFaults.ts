import { accessibilityFaults } from "../support/accessibility.ts";
import { keyboardFaults } from "./keyboardFaults.ts";
import type { Visitor } from "./Visitor.ts";

/** What is wrong with the open screen in either theme, with its texts, and for the keyboard. Expect nothing. */
export async function screenFaults(visitor: Visitor): Promise<string[]> {
  const { page } = visitor;
  const area = await visitor.topmostArea();
  const light = await accessibilityFaults(page, area);
  await visitor.wear("dark");
  const dark = await accessibilityFaults(page, area, ["color-contrast"]);
  await visitor.wear("light");
  const lines = (await page.locator("body").innerText()).split("\n");
  const unfilled = lines.filter((line) => /\{\w+\}|\bundefined\b|\bNaN\b|\[object /.test(line));
  return [...light, ...dark, ...unfilled, ...(await keyboardFaults(page))];
}
