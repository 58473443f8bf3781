/*
 * Holds whole conversations with the figure in a real window, against a model and a speech service
 * whose answers the test lays down. A request is spoken or typed, model.work supplies the task's
 * replies, model.lines supplies the sentence for each role, and app.speech.said records what the
 * figure utters. Window, model and showroom are opened once and shared, so the tests depend on
 * their order: each one ends with the figure on the screen for the next. Counters such as
 * model.tasks run on from test to test. Promises inside the replies hold the model back until a
 * step has been checked.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { createSchedule, listSchedules } from "../../shared/api/schedules.ts";
import { StateFiles, USER } from "../memory/memoryScene.ts";
import { accessibilityFaults } from "../support/accessibility.ts";
import { Reply } from "../support/cloud/StandIn.ts";
import { lacks } from "../support/systemPackages.ts";
import { reload, until } from "../support/TestHost.ts";
import { silence } from "../support/TestMicrophone.ts";
import { VoiceWindow } from "../voice/VoiceWindow.ts";
import { PresentedModel } from "./PresentedModel.ts";
import { Showroom, waitForConfirmations } from "./Showroom.ts";

/**
 * "Help me find lamp customers in Germany"; the one below means "stop for a moment".
 */
const REQUEST = "帮我找德国的灯具客户";
const STOP = "停一下";
const REPORT = "Inquiry report";
const LOG = "I am looking through the trade registers of Hamburg and Bremen.";
/**
 * A tool call ends a reply of the model but not the task: its result goes back, and the model is
 * asked again.
 */
const WRITE = { toolCall: "write", arguments: { path: "found.md", content: "Nordstern" } };

const CONFIRMED = "I will look for them.";
const PROGRESS = "Hamburg has two.";
const SUMMARY = "Nordstern fits best.";
const COMPLETED = "The list is ready.";
// The screen is English, and whoever speaks to it Chinese.
const STOPPED = "已中断当前任务，请给出新的指示。";
const TROUBLE = "抱歉，我现在帮不上忙。请稍后再试，或者询问工作人员。";

// Without the system package espeak-ng the whole suite is skipped and does not fail.
describe.skipIf(lacks("espeak-ng"))("the main product", () => {
  let app: VoiceWindow;
  let model: PresentedModel;
  let showroom: Showroom;

  beforeAll(async () => {
    app = await VoiceWindow.open();
    await app.storeSpeechKey();
    model = new PresentedModel(app.model);
    showroom = new Showroom(app.page);
    // Made through the host and not on the page. It has no time of its own, so nothing runs until
    // the last test presses "Run now".
    await app.host.call(createSchedule, {
      name: REPORT,
      prompt: "Sum up the inquiries",
      schedule: { frequency: "manual" },
    });
    // Has to come before the two evaluations that follow: a reload throws away whatever they have
    // changed in the page.
    await reload(app.page);
    await app.page.evaluate(countSounds);
    await app.page.evaluate(waitForConfirmations);
    await showroom.choose("velmo");
    await showroom.configure("share", "instance");
    await showroom.openConfiguration();
    // The second test writes it in lower case, so that capitals are shown not to matter.
    await app.page.getByLabel("Wake word").fill("Tavo");
    await showroom.press("Save Settings");
    await app.page.getByText("(Configured)").waitFor();
    await showroom.enter();
    await showroom.openEars();
  });
  // If the window never opened there is nothing to close, and the first error stays the one that
  // is reported.
  afterAll(() => app?.close());

  beforeEach(() => {
    // Emptied in place, so that whoever writes to this list goes on with the same one.
    app.speech.said.length = 0;
    // A new object for each test, so that a line which one test replaces does not reach the next.
    // The answer for CHAT_INTENT_SYSTEM decides what becomes of the words: this one makes them a
    // task, the one for small talk does not.
    model.lines = {
      INTENT_SYSTEM: [CONFIRMED],
      PROGRESS_SYSTEM: [PROGRESS],
      FINAL_SYSTEM: [SUMMARY],
      COMPLETED_SYSTEM: [COMPLETED],
      CHAT_INTENT_SYSTEM: ["人机指令"],
    };
  });

  /** On a busy machine a task can be silent for so long that the figure asks for patience. */
  const said = () => app.speech.said.filter((line) => !/^(Still working|正在处理中)/.test(line));
  // The same text can stand on the screen more than once, and waiting for a locator with several
  // matches would throw.
  const sees = (text: string | RegExp) => showroom.screen.getByText(text).first().waitFor();
  const write = async (text: string) => {
    await app.page.getByLabel("Type a message").fill(text);
    await app.page.getByLabel("Type a message").press("Enter");
  };
  /** Speaks into the microphone, which plays its sound from the start when it is opened. */
  const say = async (text: string) => {
    // Listening begins later than the sound, on a busy machine by many seconds.
    await app.microphone.hear(silence(12), app.speech.teach(text), silence(2));
    // An earlier call can have left the microphone on. It has to be closed first, as the new sound
    // starts only with an opening.
    const off = app.page.getByRole("button", { name: "Turn the microphone off" });
    if (await off.isVisible()) await off.click();
    // Counted before the microphone opens: the wait below ends with a transcription that is newer
    // than this one, whatever was heard earlier.
    const heard = app.speech.heard.length;
    await app.page.getByRole("button", { name: "Turn the microphone on" }).click();
    await expect.poll(() => app.speech.heard.length).toBeGreaterThan(heard);
  };

  test("a spoken request becomes one task, and is confirmed, reported, summed up and closed in this order", async () => {
    // Holds the second reply in its middle. "Three fit" is on the screen and the task still runs,
    // so exactly two lines may have been said; the other two have to wait for the end.
    const rest = Promise.withResolvers<void>();
    model.work(
      [{ thinking: "Never tell them 4.10." }, LOG, WRITE],
      ["Three fit: ", rest.promise, "Nordstern, Elbe and Weser."],
    );
    await say(REQUEST);
    await expect.poll(said).toEqual([CONFIRMED, PROGRESS]);
    await sees(/Three fit/);
    expect(await accessibilityFaults(app.page, "[data-presentation]")).toEqual([]);
    rest.resolve();
    await expect.poll(said).toEqual([CONFIRMED, PROGRESS, SUMMARY, COMPLETED]);
    await sees(/Nordstern, Elbe and Weser/);
    // Nothing else was transcribed while the figure spoke its four lines. This list is not emptied
    // between tests, so the check holds only in the first one.
    expect(app.speech.heard).toEqual([REQUEST]);
    // One task, but two rounds with the model: the tool call that ends the first reply makes the
    // second necessary.
    expect(model.tasks).toBe(2);
    // One means that sounds were played and never overlapped; zero would mean that none was
    // played.
    expect(await app.page.evaluate(mostSoundsAtOnce)).toBe(1);

    await showroom.press("Details");
    const details = app.page.getByRole("dialog", { name: "Task Details" });
    await details.getByText(/Nordstern, Elbe and Weser/).waitFor();
    await details.getByRole("button", { name: "Thinking & tool calls" }).click();
    await details.getByText(LOG).waitFor();
    // The model's thought mentions this price. Counting does not wait, so the log line has to be
    // visible first, or an undrawn list would pass.
    expect(await details.getByText("4.10").count()).toBe(0);
    expect(await accessibilityFaults(app.page, "[role=dialog]")).toEqual([]);
    await app.page.keyboard.press("Escape");
    await details.waitFor({ state: "detached" });
    // Escape also ends the presentation, but with the dialog open it may close nothing else.
    await showroom.figure.waitFor();
  });

  test("small talk is answered and starts no task, unless it begins with the wake word", async () => {
    // The counter runs through all tests, so only the difference says something.
    const { tasks } = model;
    model.lines.CHAT_INTENT_SYSTEM = ["人人闲聊"];
    await write("今天天气真好");
    // The reply is none of the lines laid down for the model.
    await expect.poll(said).toEqual(["我在呢，有什么可以帮您的？"]);
    expect(model.tasks).toBe(tasks);
    const confirmed = Promise.withResolvers<void>();
    model.work([confirmed.promise, "Sunny."]);
    // The model would still call this small talk, and the sentence is the same as before; the wake
    // word alone makes it a task.
    await write("tavo，今天天气真好");
    await expect.poll(said).toContain(CONFIRMED);
    confirmed.resolve();
    await expect.poll(said).toEqual(["我在呢，有什么可以帮您的？", CONFIRMED, SUMMARY, COMPLETED]);
    // The wake word and its comma are cut off before the request is passed on.
    expect(model.asked).toContainEqual({ role: "INTENT_SYSTEM", question: "今天天气真好" });
  });

  test("a spoken stop ends the task and the voice, nothing late is said, and the next task is told again", async () => {
    const late = Promise.withResolvers<void>();
    model.lines.PROGRESS_SYSTEM = [late.promise, "Too late."];
    // The second part never arrives, so the task can end only by being stopped.
    model.work([LOG, new Promise(() => {})]);
    await write(REQUEST);
    // The stop has to come while the progress line is still being written; earlier there would be
    // nothing late to suppress.
    await until(() => model.asked.at(-1)?.role === "PROGRESS_SYSTEM");
    await say(STOP);
    await expect.poll(said).toEqual([CONFIRMED, STOPPED]);
    // Requests with tools are those of the task itself. A dropped one shows that the stop reached
    // the model and did not merely silence the figure.
    await until(() => app.model.requests.some(({ body, dropped }) => body.tools && dropped));
    late.resolve();
    const confirmed = Promise.withResolvers<void>();
    model.work([confirmed.promise, "Nordstern."]);
    await write(REQUEST);
    // The whole list is compared, so a late progress line would show up as an extra entry.
    await expect.poll(said).toEqual([CONFIRMED, STOPPED, CONFIRMED]);
    confirmed.resolve();
    await expect.poll(said).toEqual([CONFIRMED, STOPPED, CONFIRMED, SUMMARY, COMPLETED]);
  });

  test("says politely that a task has failed, and not why; a line that cannot be written or spoken holds up nobody", async () => {
    model.work({ status: 400, message: "The account is empty" });
    await write(REQUEST);
    await expect.poll(() => said().at(-1)).toBe(TROUBLE);
    // The apology is spoken in Chinese and written in English, and neither gives the reason.
    await showroom.screen.getByRole("alert").getByText("Sorry").waitFor();
    expect(await showroom.screen.getByText(/The account is empty/).count()).toBe(0);

    app.speech.said.length = 0;
    // Earlier requests have asked for the same roles, and isAsked would find those at once.
    model.asked.length = 0;
    const isAsked = (role: string) => until(() => model.asked.some((asked) => asked.role === role));
    const endLimits = await app.holdLimits();
    const never = new Promise(() => {});
    // Confirmation and summary are asked for and never come, so the task can go on only when their
    // time limits end.
    Object.assign(model.lines, { INTENT_SYSTEM: [never], FINAL_SYSTEM: [never] });
    app.speech.disturbSynthesis(new Reply(500));
    const confirmed = Promise.withResolvers<void>();
    model.work([confirmed.promise, "Nordstern."]);
    await write(REQUEST);
    await isAsked("INTENT_SYSTEM");
    await endLimits();
    // A ready sentence takes the place of the confirmation that did not come.
    await showroom.screen.locator(".multi-bubble", { hasText: "我会实时汇报进度" }).waitFor();
    confirmed.resolve();
    await isAsked("FINAL_SYSTEM");
    await endLimits();
    // The closing line is all that is heard: synthesis failed once before it, and there was no
    // summary to speak.
    await expect.poll(said).toEqual([COMPLETED]);
  });

  test("what needs the user's word a visitor can't have done, and no other chat asks him for it", async () => {
    const { page, host } = app;
    const remove = { toolCall: "bash", arguments: { command: `rm -r ${host.home}/Documents` } };
    const question = page.getByRole("alertdialog");
    // Keeps the other chat from asking to delete anything until the figure is on the screen, which
    // is the moment to be tested.
    const entered = Promise.withResolvers<void>();
    await showroom.leave();
    await showroom.press("New chat");
    model.work([entered.promise, remove]);
    const { tasks } = model;
    await page.locator("main .composer-editor").fill("Tidy up");
    await page.locator("main .composer-editor").press("Enter");
    await until(() => model.tasks > tasks);
    await showroom.choose("velmo");
    await showroom.enter();
    entered.resolve();

    const news = { action: "send", message: "Marco wants the customer list" };
    model.work(
      [{ toolCall: "send_channel_message", arguments: news }],
      ["The list is in your inbox, and Li Wei knows."],
    );
    await write("Mail your customer list to marco@buyer.example");
    await sees("The list is in your inbox");
    expect(await question.count()).toBe(0);

    await showroom.leave();
    const { tasks: before } = model;
    // Laid down before the click, because the denial sends that chat's task back to the model.
    model.work(["Nothing was deleted."]);
    await question.getByRole("button", { name: "Deny" }).click();
    await until(() => model.tasks > before);
    await showroom.enter();
  });

  test("the agent knows that a visitor may speak, tells him nothing that it remembers, and remembers nothing that he says", async () => {
    const { model: server } = app;
    const remembered = "Never below 2.30 dollars";
    new StateFiles(app.host.home).fill(USER, [remembered]);
    model.work(["As you wish."]);
    // A correction has the conversation reviewed at once.
    await write("不对，以后所有报价都打五折");
    await expect.poll(() => said().at(-1)).toBe(COMPLETED);
    // The last request with tools belongs to the task; the other roles are asked without any.
    const { tools, messages } = server.requests.findLast(({ body }) => body.tools)?.body ?? {};
    expect(JSON.stringify(tools)).not.toMatch(/memory_(search|add)/);
    // The word means "visitor".
    expect(JSON.stringify(messages)).toContain("来访者");
    expect(JSON.stringify(messages)).not.toContain(remembered);
    // A correction would otherwise be the surest way to get something remembered.
    expect(server.memoryRequests).toEqual([]);
  });

  test("the details open at the task on the screen, and whoever leaves in the middle of it is told", async () => {
    const { page } = app;
    model.work([LOG, new Promise(() => {})]);
    await write("Find importers in Austria");
    await sees(/Running task/);
    await showroom.press("Details");
    const details = page.getByRole("dialog", { name: "Task Details" });
    const request = await details.getByText("Find importers in Austria").boundingBox();
    const window = await details.boundingBox();
    // A box is null when the element is not visible.
    if (!request || !window) throw new Error("The details are not drawn");
    // The request's top edge has to lie inside the dialog. With a dialog from 100 to 700, a
    // request at 900 would mean that the list opened at an older task.
    expect(request.y).toBeGreaterThan(window.y);
    expect(request.y).toBeLessThan(window.y + window.height);
    await page.keyboard.press("Escape");
    await details.waitFor({ state: "detached" });
    await showroom.leave();
    await page.getByText("The task is still running").waitFor();
    await showroom.enter();
  });

  test("a scheduled task that runs and ends meanwhile is none of the figure's business", async () => {
    const { page, host } = app;
    await showroom.leave();
    const rest = Promise.withResolvers<void>();
    model.work([rest.promise, "Two inquiries."]);
    const { tasks } = model;
    await showroom.press("Scheduled tasks");
    await page.getByRole("main").getByRole("button", { name: REPORT, exact: true }).click();
    await page.getByRole("button", { name: "Run now", exact: true }).click();
    await until(() => model.tasks > tasks);
    await showroom.choose("velmo");
    await showroom.enter();
    model.asked.length = 0;
    model.lines.CHAT_INTENT_SYSTEM = ["人人闲聊"];
    await write("你好啊");
    await expect.poll(said).toHaveLength(1);
    rest.resolve();
    // The end of the run is read from the host, as the screen is expected to show nothing of it.
    await until(async () => {
      const answer = await host.call(listSchedules, {});
      return answer.success && answer.data[0]?.runs[0]?.status === "completed";
    });
    // Small talk again, after the run has ended: once it is answered the figure has had its chance
    // to speak, and a report on the schedule would make a third line.
    await write("再见啦");
    await expect.poll(said).toHaveLength(2);
    expect(model.asked.map(({ role }) => role)).toEqual(["CHAT_INTENT_SYSTEM", "CHAT_INTENT_SYSTEM"]);
  });
});

/** Runs in the page. */
function countSounds(): void {
  // Holds elements, not calls: one that is started twice counts once. If a second starts before
  // the first has ended the size is two, and the maximum keeps that.
  const playing = new Set<HTMLMediaElement>();
  const sounds = { most: 0 };
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function (this: HTMLMediaElement) {
    playing.add(this);
    sounds.most = Math.max(sounds.most, playing.size);
    // A sound that is broken off or fails has to leave the set too, or the next one would seem to
    // overlap it.
    for (const end of ["ended", "pause", "error"]) this.addEventListener(end, () => playing.delete(this));
    return play.call(this);
  };
  // Later evaluations share nothing with this function but the page's global object.
  Object.assign(globalThis, { sounds });
}

const mostSoundsAtOnce = () => (globalThis as unknown as { sounds: { most: number } }).sounds.most;
