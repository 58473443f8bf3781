/*
 * Checks the limits of the panel's width and what a drag beyond them arms.
 */
import { expect, test } from "vitest";
import { draggedWidth, widthBounds } from "./panelWidth.ts";

test.each([
  ["usual window", 1440, 1180, { least: 360, greatest: 760 }],
  ["wide screen", 3840, 3580, { least: 360, greatest: 1600 }],
  ["smallest window", 800, 540, { least: 270, greatest: 270 }],
])("the bounds in a %s", (_, window, shared, bounds) => {
  expect(widthBounds(window, shared)).toEqual(bounds);
});

// Here the panel goes from 360 to 760. Maximising needs more than 760 + 80 = 840, and folding less
// than 360 * 0.75 = 270.
test.each([
  [1000, 760, "maximize"],
  [800, 760, undefined],
  [300, 360, undefined],
  [200, 240, "collapse"],
])("a drag to %d draws %d and arms %s", (raw, width, armed) => {
  expect(draggedWidth(raw, widthBounds(1440, 1180))).toEqual({ width, armed });
});

// With a least width of 270 the threshold is 202.5, so 269 is still harmless.
test("in the smallest window the first pixel of a drag folds nothing", () => {
  const bounds = widthBounds(800, 540);
  expect(draggedWidth(269, bounds)).toEqual({ width: 270, armed: undefined });
  expect(draggedWidth(180, bounds).armed).toBe("collapse");
});
