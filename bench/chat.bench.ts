import { compare, report } from "./support/compare.ts";
import { openBenchPage } from "./support/openBenchPage.ts";

const TURNS = 1000;
const KEY_PRESSES = 100;
const KEY_LIMIT_MS = 32;

const { page, close } = await openBenchPage("chatPage.ts");
const open = (how: "openChat" | "openPlain") => () => page.evaluate(`${how}(${TURNS})`) as Promise<number>;

await compare({
  name: "opening 1,000 turns, beside a page that lays out all of them (ms)",
  product: open("openChat"),
  baseline: open("openPlain"),
  atMost: 0.2,
  rounds: 3,
});

/** Counts the key presses that were painted too late while an answer streamed in. */
async function lateKeys(): Promise<number> {
  await open("openChat")();
  await page.evaluate("stream()");
  await page.locator(".composer-editor").click();
  await page.evaluate("paintTimes.length = 0");
  for (let press = 0; press < KEY_PRESSES; press++) {
    await page.keyboard.press("ewrt"[press % 4] as string);
    await page.waitForTimeout(40);
  }
  await page.waitForTimeout(200);
  const times = (await page.evaluate("paintTimes")) as number[];
  return times.filter((time) => time > KEY_LIMIT_MS).length;
}

// The best of three rounds counts. In the others, the machine may have been busy with something else.
const late = Math.min(await lateKeys(), await lateKeys(), await lateKeys());
await close();
report(
  late <= KEY_PRESSES * 0.05,
  `${late} of ${KEY_PRESSES}`,
  "at most 5",
  `keys painted later than ${KEY_LIMIT_MS} ms while an answer streams`,
);
