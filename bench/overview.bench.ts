import { compare, median } from "./support/compare.ts";
import { openBenchPage } from "./support/openBenchPage.ts";

const { page, close } = await openBenchPage("chatPage.ts");
await page.evaluate("openChat(1000)");
await page.locator(".message-list").waitFor();
await page.evaluate("drawAllTurns()");

/** The median time of a frame, with or without the overview rail. A hidden rail has no markers and does no work. */
const medianFrame = (display: "block" | "none") => async () => {
  await page
    .locator("[data-overview-ruler]")
    .evaluate((rail, display) => rail.style.setProperty("display", display), display);
  await page
    .locator("[data-overview-marker]")
    .first()
    .waitFor({ state: display === "none" ? "detached" : "visible" });
  return median(await page.evaluate<number[]>("scrollFrames(150)"));
};

await compare({
  name: "median frame while scrolling through 1,000 turns, beside the list without its rail (ms)",
  product: medianFrame("block"),
  baseline: medianFrame("none"),
  atMost: 1.2,
  rounds: 3,
});
await close();
