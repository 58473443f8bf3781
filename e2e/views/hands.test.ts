// A view in a real window, worked by the system's own mouse and keyboard.
import { PNG } from "pngjs";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { View } from "../../desktop/views/View.ts";
import { TestSite } from "../browser/support/TestSite.ts";
import { lacks } from "../support/systemPackages.ts";
import { TestDisplay } from "../support/TestDisplay.ts";
import { until } from "../support/TestHost.ts";
import { settle, TestWindow } from "./support/TestWindow.ts";

const LINE = "我方报价为每件四美元二十美分，含包装，青岛港离岸价，有效期三十天。";

/** The stripes are each one pixel of the screen high: enlarged or moved by half of one, they turn grey. */
const article = `<body style="margin:0;font:16px/2 sans-serif">
  <canvas id="stripes" style="display:block;width:20px;height:20px"></canvas>
  <script>(onresize = () => {
    stripes.width = stripes.height = 20 * devicePixelRatio;
    for (let row = 0; row < 100; row++) {
      Object.assign(stripes.getContext("2d"), { fillStyle: row % 2 ? "red" : "blue" }).fillRect(0, row, 100, 1);
    }
  })()</script>
  <p><span id="line">${LINE.slice(0, 12)}</span> <a href="#terms" title="付款条件">条款</a> <input size="9">
  <button style="width:4px;height:4px;padding:0;border:0;margin-left:40px" onclick="window.hit = true"></button>
  ${`<p>${LINE}`.repeat(200)}`;

describe.skipIf(lacks("xvfb", "openbox", "xdotool"))("in a real window", () => {
  let site: TestSite;
  let display: TestDisplay;
  let desk: TestWindow;

  beforeAll(async () => {
    [site, display] = await Promise.all([TestSite.start(), TestDisplay.start("2000x1500")]);
  });
  afterAll(async () => {
    display.stop();
    await site.stop();
  });

  // Registers hooks in the describe block that calls it, so the tests of that block share one
  // window. The hook sets desk and onScreen, and no helper that uses these may run before it.
  function withWindow(scale: number): void {
    beforeAll(async () => {
      const bounds = { x: 201, y: 41, width: 641, height: 481 };
      desk = await TestWindow.open({ display: display.name, scale, bounds });
      // Where the page begins on the screen, by a click into it.
      await desk.page.evaluate(() =>
        addEventListener("pointerdown", ({ clientX, clientY }) =>
          Object.assign(window, { at: [clientX, clientY] }),
        ),
      );
      // Clicks again until the listener has noted one, since the window may not take the first.
      await until(async () => {
        await display.act("mousemove", 200, 500, "click", 1);
        return desk.page.evaluate("window.at");
      });
      const [left = 0, top = 0] = await desk.page.evaluate<number[]>("window.at");
      // The click at 200, 500 on the screen fell on left, top in the page, and from there a page
      // pixel is `scale` screen pixels. With scale 2 and left 50, x = 60 lies at 200 + 10 * 2 =
      // 220.
      onScreen = ([x = 0, y = 0]) => [
        Math.floor(200 + (x - left) * scale),
        Math.floor(500 + (y - top) * scale),
      ];
    });
    afterAll(() => desk.close());
  }

  let onScreen: (point: number[]) => number[];
  const moveTo = async (view: View, selector: string, across?: number) =>
    display.act("mousemove", ...onScreen(await desk.pointOf(view, selector, across)));
  const click = async (view: View, selector: string, across?: number) => {
    await moveTo(view, selector, across);
    await display.act("click", 1);
  };
  // Asks the view again and again until the matcher holds, as real input takes effect some time
  // after it was sent. The matcher has to be awaited, or the test goes on before the check.
  const read = (view: View, expression: string) => expect.poll(() => view.evaluate(expression));

  async function worksLikeABrowser(zoom: number): Promise<void> {
    const view = await desk.show(site.page("/article", article));
    // Passing through 2 first makes zoom 1 a change as well.
    for (const factor of [2, zoom]) {
      view.setZoom(factor);
      // Precision -0.7 lets innerWidth be off by less than 10^0.7 / 2, about 2.5: a width of 641
      // at zoom 1.5 is 427.3, which is no whole number.
      await read(view, "innerWidth").toBeCloseTo(desk.bounds.width / factor, -0.7);
    }
    await settle(view);
    // Of the whole window: for a picture of a part, the browser shifts the page for a moment. A wheel turned meanwhile
    // misses the view, and goes on missing it until it has rested.
    const isSharp = async () => {
      const { data, width } = PNG.sync.read(await desk.page.screenshot());
      const density = width / (await desk.page.evaluate<number>("innerWidth"));
      // The index of a pixel on the stripes, 4 window pixels inside the view's corner, counted in
      // the picture's pixels: row (y + 4) * density, column (x + 4) * density.
      const start = ((desk.bounds.y + 4) * width + desk.bounds.x + 4) * density;
      // Takes the red byte of eight pixels straight down. Sharp stripes give 0 and 255 in turn;
      // blended ones come near 128 each, and their difference falls short of 200. Below, slice(1)
      // shifts the list by one, so reds[row] is the pixel above.
      const reds = Array.from({ length: 8 }, (_, row) => data[(start + row * width) * 4] ?? 0);
      return reds.slice(1).every((red, row) => Math.abs(red - (reds[row] ?? 0)) > 200);
    };
    await expect.poll(isSharp).toBe(true);

    // First: the browser ends a turn of the wheel half a second late, and closes an open list with it.
    await moveTo(view, "button");
    // To X, button 5 is a turn of the wheel down and button 4 a turn up.
    await display.act("click", 5);
    await read(view, "scrollY").toBeGreaterThan(30);
    await display.act("click", 4);
    await read(view, "scrollY").toBe(0);
    // The button is 4 pixels square, so a click that is mapped a few pixels off misses it.
    await click(view, "button");
    await read(view, "window.hit").toBe(true);
    // Reads cursor and tooltip from an element of the window's page, to which those of the view
    // have to be passed on.
    const pointer = () =>
      desk.page
        .locator("tavo-layers .screen")
        .evaluate((screen: HTMLElement) => [screen.style.cursor, screen.title]);
    await moveTo(view, "a");
    await expect.poll(pointer).toEqual(["pointer", "付款条件"]);
    await moveTo(view, "#line", 0.01);
    await expect.poll(pointer).toEqual(["text", ""]);

    // From the start of #line to its middle: of its twelve equally wide characters the drag
    // selects six.
    await display.act("mousedown", 1);
    await moveTo(view, "#line", 0.5);
    await display.act("mouseup", 1);
    await read(view, "String(getSelection())").toBe(LINE.slice(0, 6));
    // Each run copies the same text, so the clipboard is overwritten first; what an earlier run
    // left there would pass the check.
    await desk.page.evaluate(() => navigator.clipboard.writeText("before"));
    await display.act("key", "ctrl+c");
    await expect.poll(() => desk.page.evaluate(() => navigator.clipboard.readText())).toBe(LINE.slice(0, 6));
    await desk.page.fill("#own", "");
    // Now the other way: the window's own field takes the keys once it is clicked, and holds the
    // six characters and a question mark. Copied from there and pasted into the view, they get an
    // exclamation mark as well.
    await display.act("mousemove", ...onScreen([30, 20]), "click", 1, "key", "ctrl+v", "type", "?");
    await expect.poll(() => desk.page.inputValue("#own")).toBe(`${LINE.slice(0, 6)}?`);
    await display.act("key", "ctrl+a", "ctrl+c");
    await click(view, "input");
    await display.act("key", "ctrl+v", "type", "!");
    await read(view, "document.querySelector('input').value").toBe(`${LINE.slice(0, 6)}?!`);
  }

  describe("on a dense screen", () => {
    // Scale times zoom gives the densities 2, 3 and 5. At 5 the canvas is 20 * 5 = 100 pixels
    // high, just the rows that the page's loop paints.
    withWindow(2);
    // Beyond a density of 4 a page is drawn as in older browsers.
    test.each([1, 1.5, 2.5])(
      "at zoom %s a page is sharp, and takes mouse, wheel and clipboard",
      worksLikeABrowser,
    );
  });

  describe("on a plain screen", () => {
    withWindow(1);
    test.each([1, 1.5])(
      "at zoom %s a page is sharp, and takes mouse, wheel and clipboard",
      worksLikeABrowser,
    );

    const value = (selector: string) => `document.querySelector("${selector}").value`;
    const popup = () => desk.page.locator("tavo-layers .picker:open");

    test("a list and a calendar open, and what is chosen there reaches the page", async () => {
      const view = await desk.show(
        site.page(
          "/form",
          `<body onchange="window.changes = (window.changes ?? 0) + 1">
           <select><option>FOB<option hidden>DDP<optgroup label="到岸"><option>CIF<option disabled>CFR</select>
           <input type="date" value="2026-03-10">`,
        ),
      );
      await click(view, "select");
      await popup().waitFor({ state: "attached" });
      // The hidden DDP is left out, the disabled CFR is listed. Down then goes from FOB to CIF.
      expect(await popup().locator("option").allTextContents()).toEqual(["FOB", "CIF", "CFR"]);
      await display.act("key", "Down", "Return");
      await read(view, value("select")).toBe("CIF");

      await click(view, "input", 0.93);
      await popup().waitFor({ state: "attached" });
      await read(view, "document.querySelector('input').matches(':open')").toBe(false);
      // A calendar takes keys only once its own script has run.
      await until(async () => {
        await display.act("key", "Down");
        return (await popup().inputValue()) !== "2026-03-10";
      });
      await display.act("key", "Return");
      await popup().waitFor({ state: "detached" });
      // Down may have been pressed more than once, so the date isn't fixed; the closed picker
      // still holds the one chosen.
      await read(view, value("input")).toBe(await desk.page.inputValue("tavo-layers .picker"));
      // One change for the list and one for the calendar: the Down keys on the way report none.
      expect(await view.evaluate("changes")).toBe(2);
    });

    test("a slider follows a drag that leaves the view, typing can be undone, and no key reaches the window", async () => {
      const view = await desk.show(
        site.page(
          "/slider",
          `<body onmouseup="window.released = true"><input type="range" value="50"><textarea></textarea>`,
        ),
      );
      // Listens in the capture phase, so a handler further in can't hide a key by stopping the
      // event.
      await desk.page.evaluate(() =>
        addEventListener("keydown", () => Object.assign(window, { heardKey: true }), true),
      );
      await moveTo(view, "input");
      // The target is left of the view, so the slider ends at its least value, 0, and the page has
      // to learn of a release outside it.
      await display.act("mousedown", 1, "mousemove", ...onScreen([60, 300]), "mouseup", 1);
      await read(view, `[${value("input")}, window.released]`).toEqual(["0", true]);

      await click(view, "textarea");
      await display.act("type", "MOQ: 500");
      await display.act("key", "Return", "x", "BackSpace");
      await read(view, value("textarea")).toBe("MOQ: 500\n");
      await display.act("key", "ctrl+a", "Delete");
      await read(view, value("textarea")).toBe("");
      await display.act("key", "ctrl+z");
      await read(view, value("textarea")).toBe("MOQ: 500\n");
      expect(await desk.page.evaluate("window.heardKey")).toBeUndefined();
    });

    test("a further window has no address bar, a stage and channels of its own, and closes alone", async () => {
      const sibling = desk.window.createSibling({
        script: () => desk.bridge,
        width: 700,
        height: 500,
        minWidth: 1,
        minHeight: 1,
      });
      // Registered on the first window alone: the sibling must answer with its refusal, and the
      // first must still answer after the sibling has closed.
      desk.window.handle("backend:window-hide", () => "the first window's");
      sibling.refuseOthersWith((channel) => `Rejected ${channel}`);
      // Settles when the window has closed, so it is kept here and awaited after close().
      const gone = sibling.open();
      await sibling.ready();
      expect(await sibling.evaluate("matchMedia('(display-mode: standalone)').matches")).toBe(true);
      expect(await sibling.bounds()).toMatchObject({ width: 700, height: 500 });
      expect(
        await sibling.evaluate("__TAVOAGENT_BACKEND__.windowHide().catch((error) => error.message)"),
      ).toBe("Rejected backend:window-hide");

      const view = await desk.show(`${site.origin}/green`);
      const stage = desk.views.stageIn(sibling);
      stage.setBounds({ x: 0, y: 0, width: 300, height: 200 });
      stage.show(view);
      await expect
        .poll(() =>
          sibling.evaluate(
            "document.querySelector('tavo-layers')?.shadowRoot.querySelector('canvas').height",
          ),
        )
        .toBe(200);
      // Showing the view in the sibling takes it off the first window's stage.
      expect(desk.stage.view).toBeUndefined();
      await sibling.close();
      await gone;
      expect(await desk.window.evaluate("__TAVOAGENT_BACKEND__.windowHide()")).toBe("the first window's");
    });

    // Playwright's browser is closed in here, so desk.page is of no use afterwards. The tests that
    // need it come before, and the one below works through desk.window.
    test("a minimised window gets no pictures, and the newest when it is back", async () => {
      const view = await desk.show(`${site.origin}/red`);
      await expect.poll(() => desk.colourOnStage()).toBe("red");
      // A page that Playwright holds believes that it is seen.
      await desk.browser.close();
      await desk.window.hide();
      await expect.poll(() => desk.window.state?.hidden).toBe(true);
      await view.load(`${site.origin}/blue`);
      await settle(view);
      // The blue page has settled by now, yet the stage still has the last picture from before the
      // window was hidden.
      expect(await desk.colourOnStage()).toBe("red");
      await desk.window.show();
      await expect.poll(() => desk.colourOnStage()).toBe("blue");
    });

    test("a maximised window that was hidden comes back as one", async () => {
      await desk.window.maximize();
      await desk.window.hide();
      expect(await desk.window.isMinimized()).toBe(true);
      await desk.window.show();
      expect(await desk.window.isMaximized()).toBe(true);
    });
  });
});
