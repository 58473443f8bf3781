// Measures a web page that is streamed into a window, beside the same content in the window's own page.
import { setTimeout as delay } from "node:timers/promises";
import { TestSite } from "../e2e/browser/support/TestSite.ts";
import { TestWindow } from "../e2e/views/support/TestWindow.ts";
import { compare, median } from "./support/compare.ts";

const WATCH_MS = 2000;
const bounds = { x: 200, y: 0, width: 1000, height: 750 };
const text = "<p>我方报价为每件四美元二十美分，含包装，青岛港离岸价。Quotation valid for thirty days.".repeat(
  20,
);
/**
 * `--left` is unset in the streamed page, so the sheet starts at 0 and fills its view. `inOwnPage`
 * sets it to 200px, which puts the same picture where `bounds` places the view.
 */
const sheet = (more: string) =>
  `<div id="sheet" style="position:fixed;top:0;left:var(--left,0);width:1000px;height:750px;background:white;font:15px/1.4 sans-serif">${more}${text}</div>`;
const ball = `<div id="ball" style="position:absolute;width:200px;height:200px;border-radius:50%;background:#2f55c8"></div>`;
// The caret is invisible, because its blinking would look like a reaction to the key.
const field = `<input id="field" style="caret-color:transparent">`;
/**
 * Runs as a script of the streamed page and, through `evaluate`, in the window's own page. The
 * position wraps at 800, the sheet's 1000 less the ball's 200, so the ball never leaves the sheet.
 * The loop ends by itself once the ball is removed.
 */
const animate = `(function move(time) {
  if (!window.ball) return;
  ball.style.left = (time / 3) % 800 + "px";
  window.changed = true;
  requestAnimationFrame(move);
})(0)`;

const site = await TestSite.start();
const desk = await TestWindow.open({ bounds });
const { page } = desk;

// Both ways of drawing have to raise the same flag in the window. A streamed picture raises it
// when a bitmap is transferred to a canvas; a null bitmap only clears the canvas and doesn't
// count. In the window's own page, `animate` or an input event of the field raises it.
await page.evaluate(`{
  const { transferFromImageBitmap } = ImageBitmapRenderingContext.prototype;
  ImageBitmapRenderingContext.prototype.transferFromImageBitmap = function (bitmap) {
    window.changed ||= bitmap !== null;
    transferFromImageBitmap.call(this, bitmap);
  };
  addEventListener("input", ({ target }) => (window.changed ||= target.id === "field"));
}`);

/** How many of the window's frames per second show something new. */
function framesASecond(): Promise<number> {
  return page.evaluate(async (watchMs) => {
    const state = window as { changed?: boolean };
    let frames = 0;
    state.changed = false;
    // The flag is cleared after each frame, so several pictures within one frame count once. With
    // 120 changed frames in 2000 ms the result is 60.
    for (const end = performance.now() + watchMs; performance.now() < end; state.changed = false) {
      await new Promise(requestAnimationFrame);
      if (state.changed) frames++;
    }
    return frames / (watchMs / 1000);
  }, WATCH_MS);
}

/** Milliseconds from a key press until the frame in which the window shows the letter. */
async function keyToPicture(): Promise<number> {
  const times: number[] = [];
  for (const letter of "quotation") {
    await delay(120);
    // `void` keeps `evaluate` from waiting for the promise, which can't resolve before the key is
    // pressed below. The flag is cleared first, so that the previous letter doesn't count.
    await page.evaluate(`window.changed = false; void (window.shown = new Promise((resolve) => {
      const look = () => (window.changed ? resolve(Date.now()) : requestAnimationFrame(look));
      look();
    }))`);
    // `Date.now()` on both sides, because `performance.now()` counts from a different origin in
    // the page than in this process.
    const pressed = Date.now();
    await page.keyboard.press(letter);
    times.push((await page.evaluate<number>("shown")) - pressed);
  }
  return median(times);
}

async function inOwnPage(html: string, measure: () => Promise<number>): Promise<number> {
  // A view left by the previous product round would otherwise go on working during the baseline.
  desk.stage.view?.close();
  await page.evaluate((html) => {
    document.body.style.setProperty("--left", "200px");
    document.body.insertAdjacentHTML("beforeend", html);
  }, html);
  try {
    return await measure();
  } finally {
    // Also takes the ball away, which stops `animate` before the next round.
    await page.evaluate("sheet.remove()");
  }
}

const animation = site.page("/animation", `${sheet(ball)}<script>${animate}</script>`);
await compare({
  name: "frames a second of an animated page at 1000 x 750",
  product: async () => {
    await desk.show(animation);
    await delay(500);
    return framesASecond();
  },
  baseline: () => inOwnPage(sheet(ball), () => page.evaluate(animate).then(framesASecond)),
  atLeast: 0.9,
  rounds: 3,
});

await compare({
  name: "frames a second of a still page, and of an animated one off stage",
  product: async () => {
    await desk.show(site.page("/still", sheet("")));
    // Waits until the page has sent its last picture, the lossless one that follows when it is still.
    await delay(2000);
    const still = await framesASecond();
    const animated = await desk.show(animation);
    desk.stage.hide();
    await delay(200);
    const hidden = await framesASecond();
    animated.close();
    // Both parts should be 0, so they can share one limit: a single changed frame within the two
    // seconds of either already adds 0.5.
    return still + hidden;
  },
  baseline: async () => 0,
  atMostMore: 0,
  rounds: 1,
});

await compare({
  name: "ms from a key to its picture",
  product: async () => {
    await desk.click(await desk.show(site.page("/field", sheet(field))), "#field");
    await delay(300);
    return keyToPicture();
  },
  baseline: () => inOwnPage(sheet(field), () => page.focus("#field").then(keyToPicture)),
  atMostMore: 50,
  rounds: 3,
});

await desk.close();
await site.stop();
