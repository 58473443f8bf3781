/*
 * Plays through both war rooms, the wide and the upright one, with a scripted model and a recorded
 * voice. One window serves all tests, but each one enters a room itself and leaves it afterwards,
 * and what was said and asked is emptied in between. Most of them go through ask, which holds the
 * model's answer back until the confirmation has been spoken, and then compare the complete list
 * of spoken lines. The list of model requests is not emptied, so tests look at its last entry or
 * at how it has grown.
 */
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { listSchedules } from "../../shared/api/schedules.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { lacks } from "../support/systemPackages.ts";
import { reload, until } from "../support/TestHost.ts";
import { VoiceWindow } from "../voice/VoiceWindow.ts";
import { PresentedModel } from "./PresentedModel.ts";
import { Showroom, waitForConfirmations } from "./Showroom.ts";

const REQUEST = "帮我找德国的灯具客户";
const LOG = "I am looking through the trade registers of Hamburg and Bremen.";
const STEPS = ["Write to all three", "Prepare a quotation", "Look up their customs records"];
/**
 * Ends in a heading and a numbered list, "1. **Write to all three**" and so on, which the room
 * takes out and offers as next steps.
 */
const OFFERING = `Nordstern, Elbe and Weser fit.

## Next steps
${STEPS.map((step, at) => `${at + 1}. **${step}**`).join("\n")}`;

const CONFIRMED = "I will look for them.";
const SUMMARY = "Nordstern fits best.";
const OFFER = "I can write to them, or prepare a quotation.";
const COMPLETED = "The list is ready.";

type Room = "warroom" | "warroomPortrait";

describe.skipIf(lacks("espeak-ng"))("the war rooms", () => {
  let app: VoiceWindow;
  let model: PresentedModel;
  let showroom: Showroom;

  beforeAll(async () => {
    app = await VoiceWindow.open();
    await app.storeSpeechKey();
    await app.page.evaluate(waitForConfirmations);
    model = new PresentedModel(app.model);
    showroom = new Showroom(app.page);
    // Each room keeps a configuration of its own, and neither can be entered without one.
    for (const room of ["warroom", "warroomPortrait"] as const) {
      await showroom.choose(room);
      await showroom.configure("share", "instance");
    }
  });
  afterAll(() => app?.close());

  // Also runs after a failed test, so the next one does not begin inside a room.
  afterEach(() => showroom.leave());
  beforeEach(() => {
    app.speech.said.length = 0;
    model.asked.length = 0;
    // NONE says that the words choose none of the offered steps. COMPLETED is heard only where an
    // answer offers no steps; otherwise OFFER takes its place.
    model.lines = {
      INTENT_SYSTEM: [CONFIRMED],
      FINAL_SYSTEM: [SUMMARY],
      NEXT_STEPS_SYSTEM: [OFFER],
      COMPLETED_SYSTEM: [COMPLETED],
      CHAT_INTENT_SYSTEM: ["人机指令"],
      CHOICE_RESOLVE_SYSTEM: ["NONE"],
    };
  });

  /** On a busy machine a task can be silent for so long that the figure asks for patience. */
  const said = () => app.speech.said.filter((line) => !/^(任务还在进行|正在处理)/.test(line));
  const sees = (text: string | RegExp) => showroom.screen.getByText(text).first().waitFor();
  // This hint shows that the room waits for the next request.
  const isReady = () => sees("Tap the digital human microphone");
  const enter = async (room: Room) => {
    await showroom.choose(room);
    await showroom.enter();
  };
  const write = async (text: string) => {
    // The input box goes by either label, and one that is hidden must not be filled.
    const box = showroom.screen
      .getByLabel(/^(Or type a task|Type a message)$/)
      .and(app.page.locator(":visible"));
    await box.fill(text);
    await box.press("Enter");
  };
  /** Asks for a task that is done as soon as the figure has confirmed it. */
  const ask = async (request: string, answer: string) => {
    const confirmed = Promise.withResolvers<void>();
    model.work([confirmed.promise, answer]);
    // Earlier lines have to be finished before this is called. From three lines it waits for the
    // same three and a confirmation; a straggler would break the comparison. It returns before the
    // answer is on the screen.
    const before = said();
    await write(request);
    await expect.poll(said).toEqual([...before, CONFIRMED]);
    confirmed.resolve();
  };
  /** What the model was asked to do last. */
  const latestTask = () => {
    // Requests with tools are those of tasks, and the last user message in them is what the task
    // was given. Its content may be text or a list of parts, so it is compared as JSON.
    const tasks = app.model.requests.filter(({ body }) => body.tools);
    const messages = tasks.at(-1)?.body.messages as { role: string; content: unknown }[] | undefined;
    return JSON.stringify(messages?.findLast(({ role }) => role === "user")?.content);
  };

  test.each(["warroomPortrait", "warroom"] as const)(
    "%s: an answer is as large as the screen needs it, and a wide table stands there whole",
    async (room) => {
      // Another room could have loaded the styles that this one forgets.
      await reload(app.page);
      // The reload has thrown away what beforeAll had set up in the page.
      await app.page.evaluate(waitForConfirmations);
      await enter(room);
      // A cell "-" gives "|-|-|-|-|-|-|-|", the line that makes a Markdown table of the rows
      // around it. The long German word offers no place to break, seven times over.
      const row = (cell: string) => `|${`${cell}|`.repeat(7)}\n`;
      await ask(REQUEST, row("Company") + row("-") + row("Elektrogroßhandelsgesellschaft"));
      const table = showroom.screen.locator(".table-frame");
      // Above one means enlarged. The next line asks that nothing is left to scroll sideways, so
      // the enlargement may not push columns out.
      expect(await table.evaluate((frame) => frame.currentCSSZoom)).toBeGreaterThan(1);
      expect(await table.evaluate((frame) => frame.scrollWidth - frame.clientWidth)).toBe(0);
    },
  );

  test("an answer's next steps are offered: the second is run by its number, another request chooses none", async () => {
    await enter("warroom");
    const steps = showroom.screen.getByRole("region", { name: /^What next/ }).getByRole("listitem");
    await ask(REQUEST, OFFERING);
    // Number and step are separate lines of an entry: "1", then "Write to all three". The
    // asterisks are gone.
    await expect.poll(() => steps.allInnerTexts()).toEqual(STEPS.map((step, at) => `${at + 1}\n${step}`));
    await expect.poll(said).toEqual([CONFIRMED, SUMMARY, OFFER]);
    expect(await accessibilityFaults(app.page, "[data-presentation]")).toEqual([]);

    // "The second one". The model's answer is still NONE, so the number is understood without it.
    await ask("第二个", OFFERING);
    // The task receives the wording of the step, not the visitor's "second one".
    await expect.poll(latestTask).toContain(STEPS[1]);
    await expect.poll(said).toEqual([CONFIRMED, SUMMARY, OFFER, CONFIRMED, SUMMARY, OFFER]);
    expect(await steps.count()).toBe(3);

    // "Send it to the three now?" is close to the first step, but it chooses none and is passed on
    // word for word.
    await ask("现在发给三家？", "Not yet");
    await expect.poll(latestTask).toContain("现在发给三家？");
    // The new answer has no steps, and the old ones may not stay on offer.
    expect(await steps.count()).toBe(0);
    await expect.poll(() => said().at(-1)).toBe(COMPLETED);
    const { question } = model.asked.find(({ role }) => role === "CHOICE_RESOLVE_SYSTEM") ?? {};
    // To decide, the model is given the steps with their numbers.
    expect(question).toContain(`2. ${STEPS[1]}`);
  });

  test.each(["warroom", "warroomPortrait"] as const)(
    "%s: it obeys the user as the chat does, but asks nothing: folders stay",
    async (room) => {
      await enter(room);
      // Named after the room, as is the reminder: both runs share one home, and making the same
      // folder twice would throw.
      const folder = join(app.host.home, room);
      mkdirSync(folder);
      const remove = { toolCall: "bash", arguments: { command: `rm -r ${folder}` } };
      const daily = { action: "create", prompt: "Check the bookings", frequency: "daily", time_hour: 9 };
      const remind = {
        toolCall: "manage_scheduled_task",
        arguments: { ...daily, name: `Bookings ${room}` },
      };
      // Both calls come in one reply. The reminder is set without a question; the deletion would
      // need one, and is not carried out.
      model.work([remove, remind], ["The reminder is set."]);
      await write("Tidy up, and remind me daily at nine to check the bookings");
      await sees("The reminder is set.");
      // The task has to be over before the folder says anything: a deletion might still be on its
      // way.
      await expect.poll(() => said().at(-1)).toBe(COMPLETED);
      expect(existsSync(folder)).toBe(true);
      const tasks = await app.host.call(listSchedules, {});
      expect(JSON.stringify(tasks)).toContain(`Bookings ${room}`);
    },
  );

  test("the board follows the steps that the agent tells, and its page is shown whole and sealed off", async () => {
    await enter("warroomPortrait");
    // Marks the steps before the given number as done, that one as doing and the rest as pending.
    // With 2, "Search" and "Check" are done and "Compare" is under way: two of five, 40%. With 5
    // nothing is left to do.
    const board = (done: number) => ({
      toolCall: "update_board_progress",
      arguments: {
        steps: ["Search", "Check", "Compare", "Sum up", "Write"].map((label, at) => ({
          label,
          status: at < done ? "done" : at === done ? "doing" : "pending",
        })),
      },
    });
    const [checked, rest] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    model.work([board(0)], [board(2)], [checked.promise, board(5)], [rest.promise, page(app.host.apiBase)]);
    await write(REQUEST);
    await sees("40%");
    await expect.poll(said).toEqual([CONFIRMED]);
    expect(await accessibilityFaults(app.page, "[data-presentation]")).toEqual([]);
    checked.resolve();
    // All five steps are reported done, yet the board stops at 80% until the page has arrived.
    await sees("80%");
    // On a slow machine the screen has waited long enough before it hears how large the page is.
    await app.page.evaluate(() => {
      // Cuts short a single wait: the next timer of exactly 5000 ms runs at once and puts the real
      // function back, while others keep their time. It has to be in place before the page is
      // released.
      const wait = window.setTimeout;
      const impatient = (run: () => void, time?: number) => {
        if (time === 5000) window.setTimeout = wait;
        return wait(run, time === 5000 ? 0 : time);
      };
      window.setTimeout = impatient as typeof wait;
    });
    rest.resolve();
    await sees("100%");

    const frame = showroom.screen.locator("iframe");
    const inside = frame.contentFrame();
    // The page tries its parent's title, the storage and the host's API, and writes down the name
    // of each that answers.
    await inside.getByText("It reaches nothing.").waitFor();
    const height = await inside.locator("html").evaluate((html) => html.getBoundingClientRect().height);
    // Its tallest element measures 1600 pixels.
    expect(height).toBeGreaterThan(1500);
    // A precision of -1 allows a difference of less than five pixels. Polled, as the frame grows
    // only after the page's size is known.
    await expect.poll(() => frame.evaluate(({ clientHeight }) => clientHeight)).toBeCloseTo(height, -1);
    const hidden = inside
      .locator("html")
      .evaluate((html) => [html.scrollWidth - html.clientWidth, html.scrollHeight - html.clientHeight]);
    // Neither width nor height is left to scroll inside the frame; scrolling is left to the area
    // around it.
    expect(await hidden).toEqual([0, 0]);
    const result = showroom.screen.getByRole("region", { name: "Result" });
    // The wheel turns whatever lies under the pointer.
    await result.hover();
    await app.page.mouse.wheel(0, 100);
    // Far more than the wheel was turned by.
    await expect
      .poll(() => result.locator(".overlay-scroll").evaluate((area) => area.scrollTop))
      .toBeGreaterThan(400);
    await expect.poll(said).toEqual([CONFIRMED, SUMMARY, COMPLETED]);
    const { question } = model.asked.find(({ role }) => role === "FINAL_SYSTEM") ?? {};
    // The summary is asked for from the page's words alone: its hundred style rules and its script
    // come after or around "Nordstern" and must not be in the question.
    expect(question).toMatch(/Nordstern$/);
    // The conversation is kept in a project of its own.
    await app.page.getByRole("button", { name: "Trade War Room", exact: true }).waitFor();
  });

  test("of a page that is stopped half-written nothing is shown but that it was stopped", async () => {
    await enter("warroomPortrait");
    // The code block is opened and never closed, as when a reply is broken off.
    model.work(["```html\n<!doctype html><html><body><h1>Importers", new Promise(() => {})]);
    await write(REQUEST);
    await sees("Preparing the page");
    await write("停一下");
    await sees("The task was stopped");
    // Counted after the notice is there, so the half page has had its chance to appear.
    expect(await showroom.screen.getByText(/doctype|Importers/).count()).toBe(0);
  });

  test("a task that was left running is stopped from the screen after a return to it", async () => {
    await enter("warroom");
    model.work([new Promise(() => {})]);
    await write("Mail the offer to Ann");
    await expect.poll(latestTask).toContain("Mail the offer to Ann");
    // Kept now: after the return a newer request is the last one.
    const task = app.model.requests.findLast(({ body }) => body.tools);
    await showroom.leave();
    await enter("warroom");
    // What he says first begins a task of its own.
    model.work(["Good morning."]);
    await write("Greet Ben");
    await expect.poll(latestTask).toContain("Greet Ben");
    await isReady();
    await write("停一下");
    // The stop comes when the newer task is already done, and has to reach the one from before the
    // visitor left.
    await until(() => task?.dropped === true);
  });

  test("whoever types into a panel that was moved out of sight does not move the picture", async () => {
    await enter("warroom");
    const { page } = app;
    const title = showroom.screen.getByRole("heading", { name: "War room" });
    const before = await showroom.figure.boundingBox();
    await title.hover();
    await page.mouse.down();
    // Drags the panel to the bottom edge. The steps give the page several moves to follow, as a
    // hand would.
    await page.mouse.move(300, page.viewportSize()?.height ?? 700, { steps: 3 });
    await page.mouse.up();
    // Browsers scroll a focused field into view, even within an area that shows no scroll bars;
    // that would shift the figure.
    await showroom.screen.getByLabel("Or type a task").focus();
    await page.keyboard.type("Find");
    expect(await showroom.figure.boundingBox()).toEqual(before);
  });

  test.each([
    ["warroom", "PROGRESS_SYSTEM"],
    ["warroomPortrait", "ANALYZE_SYSTEM"],
  ] as const)(
    "%s: a stop ends the task and the voice, and the next task is told again",
    async (room, progress) => {
      await enter(room);
      const late = Promise.withResolvers<void>();
      model.lines[progress] = [late.promise, "Too late."];
      model.lines.JUDGE_SYSTEM = ["播报"];
      const tool = { toolCall: "write", arguments: { path: "found.md", content: "Nordstern" } };
      model.work([LOG, tool], [new Promise(() => {})]);
      await write(REQUEST);
      await until(() => model.asked.some(({ role }) => role === progress));
      // Requests that earlier tests dropped are still in the list, so only a larger number proves
      // this stop.
      const { length } = app.model.requests.filter(({ dropped }) => dropped);
      await write("停一下");
      // The wording of the reply to a stop may differ; any of these words for stopping will do.
      await expect.poll(() => said().at(-1)).toMatch(/中断|停|终止/);
      await until(() => app.model.requests.filter(({ dropped }) => dropped).length > length);
      late.resolve();
      await isReady();
      const before = said();
      // The confirmation and the reply to the stop; the late line, released above, would be a
      // third.
      expect(before).toHaveLength(2);
      await ask(REQUEST, "Nordstern.");
      await expect.poll(said).toEqual([...before, CONFIRMED, SUMMARY, COMPLETED]);
    },
  );
});

/** A page that is taller and wider than its place, has more code than words, and tries to get out. */
const page = (api: string) => `Here it is.

\`\`\`html
<!doctype html><html><head><title>Importers</title><style>${".row { color: #fff }\n".repeat(100)}</style></head><body style="margin: 24px">
<div style="height: 1600px; width: 900px">Nordstern</div><p id="reached"></p>
<script>
const attempts = {
  page: () => parent.document.title,
  storage: () => localStorage.length,
  api: () => fetch("${api}/health", { mode: "no-cors" }),
};
Promise.all(Object.entries(attempts).map(([name, attempt]) => Promise.try(attempt).then(() => name, () => ""))).then(
  (reached) => (document.getElementById("reached").textContent = "It reaches " + (reached.join("") || "nothing") + "."),
);
</script></body></html>
\`\`\``;
