/*
 * Drives the figure's kit directly in the page, with a speech service and a microphone under the
 * tests' control. The set-up enters the full screen once, because that visit loads the kit, then
 * leaves it. Before each test openStage ends the former session and builds a new one on a bare
 * layer, collecting its events and captions on globalThis. The tests act through the session or
 * the microphone button and poll those lists, since speech and recognition finish in their own
 * time.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import type { InteractiveSession, MarlunGlobals } from "../../frontend/digital-human/kit/contract.ts";
import { Reply } from "../support/cloud/StandIn.ts";
import { lacks } from "../support/systemPackages.ts";
import { silence } from "../support/TestMicrophone.ts";
import { VoiceWindow } from "../voice/VoiceWindow.ts";
import { Showroom } from "./Showroom.ts";

const LINE = "已经找到十二家德国灯具进口商，其中三家在汉堡。";
const NEXT = "我正在核对他们的联系方式。";
const REQUEST = "帮我找德国的灯具客户";

/** In the page: a session on a layer of its own, and all that it has reported and shown. */
type Stage = MarlunGlobals & {
  session: InteractiveSession;
  layer: HTMLElement;
  /**
   * The name, then a status, text or message if there is one, then final for a finished text;
   * finished alone means that all is said.
   */
  events: string[];
  /** Each stands only for as long as it is said, some for a second. */
  captions: string[];
};

describe.skipIf(lacks("espeak-ng"))("the figure", () => {
  let app: VoiceWindow;

  beforeAll(async () => {
    app = await VoiceWindow.open();
    const { page, speech } = app;
    // A visit loads the kit and gives it voice and ears; they stay, but for its styles.
    const showroom = new Showroom(page);
    await showroom.choose("velmo");
    await showroom.configure("share", "instance");
    await page.getByLabel("Speech service key").fill(speech.key);
    await showroom.press("Save");
    await page.getByLabel("Speech service key").waitFor({ state: "detached" });
    await showroom.enter();
    await showroom.openEars();
    await page.evaluate(() => {
      // Leaving takes the kit's own style element away. This copy lacks its attribute and stays,
      // so the later layers are still styled.
      const kept = document.createElement("style");
      kept.textContent = document.querySelector("style[data-marlun-render]")?.textContent ?? "";
      document.head.append(kept);
    });
    await showroom.leave();
  });
  afterAll(() => app?.close());

  beforeEach(async () => {
    app.speech.said.length = 0;
    await app.page.evaluate(openStage);
  });

  const say = (...lines: string[]) =>
    app.page.evaluate((lines) => {
      for (const line of lines) (globalThis as unknown as Stage).session.sendToVirtual(line);
    }, lines);
  const events = () => app.page.evaluate(() => (globalThis as unknown as Stage).events);
  const captions = () => app.page.evaluate(() => (globalThis as unknown as Stage).captions);

  test("says one line after another, shows the one without sound, and tells once that all is said", async () => {
    await say(LINE);
    await expect.poll(() => app.speech.said).toEqual([LINE]);
    // Set only after the first line was said, so that the failure falls on one of the next two,
    // which is then missing from what was said but not from the captions.
    app.speech.disturbSynthesis(new Reply(500));
    await say(NEXT, "好了。");
    await expect.poll(events).toEqual(["finished"]);
    expect(await captions()).toEqual([LINE, NEXT, "好了。"]);
    // The sound of both is asked for at once, and either may be the first.
    expect([NEXT, "好了。"].map((line) => [LINE, line])).toContainEqual(app.speech.said);
  });

  test("falls silent at once, says nothing that waited, and can speak again", async () => {
    await say(LINE, NEXT);
    // The caption shows that the first line is under way while the second still waits, which is
    // the moment to interrupt.
    await expect.poll(captions).toEqual([LINE]);
    await app.page.evaluate(() => (globalThis as unknown as Stage).session.interrupt?.());
    await say("请说。");
    await expect.poll(events).toEqual(["finished"]);
    expect(await captions()).toEqual([LINE, "请说。"]);
  });

  test("hears the user while it speaks, but not itself", async () => {
    const { speech, microphone, page } = app;
    // The recording holds the figure's own line first and the user's request after it. Both reach
    // recognition, yet only the request may lead to events.
    await microphone.hear(silence(12), speech.teach(LINE), silence(2), speech.teach(REQUEST), silence(2));
    speech.heard.length = 0;
    await say(...Array<string>(7).fill(LINE));
    await page.getByRole("button", { name: "Turn the microphone on" }).click();
    await expect.poll(() => speech.heard).toEqual([LINE, REQUEST]);
    // The request has ten characters, so ten growing texts are expected, from 帮 and 帮我 up to the
    // whole, and then the whole once more as final. How often the speech finishes meanwhile
    // doesn't matter here.
    await expect
      .poll(async () => (await events()).filter((event) => event !== "finished"))
      .toEqual([
        "session_camera_move",
        "session_voice_input 0",
        ...[...REQUEST].map((_, at) => `session_realtime_asr_text ${REQUEST.slice(0, at + 1)}`),
        `session_realtime_asr_text ${REQUEST} final`,
        "session_voice_input -1",
        `session_send_message ${REQUEST}`,
      ]);
  });

  test.each<[string, (stage: Stage) => void]>([
    ["nobody can see it", ({ layer }) => (layer.hidden = true)],
    [
      "its session ends, in any order and twice",
      ({ session }) => {
        session.destroy?.();
        session.disconnect?.();
        session.destroy?.();
      },
    ],
  ])("lets go of the microphone when %s", async (_, end) => {
    const { page } = app;
    await page.getByRole("button", { name: "Turn the microphone on" }).click();
    await expect.poll(() => app.openMicrophones()).toBeGreaterThan(0);
    // The function travels as its source text, so it may use nothing of this file but its
    // parameter, which is given globalThis.
    await page.evaluate(`(${end})(globalThis)`);
    await expect.poll(() => app.openMicrophones()).toBe(0);
  });
});

/** Runs in the page. */
async function openStage(): Promise<void> {
  const stage = globalThis as unknown as Stage;
  stage.session?.destroy?.();
  stage.layer?.remove();
  const layer = document.createElement("div");
  layer.id = "stage";
  layer.style.cssText = "position: fixed; inset: 0; z-index: 1000";
  document.body.append(layer);
  const { MarlunCore, MarlunRender } = stage;
  if (!MarlunCore || !MarlunRender) throw new Error("The kit is not there");
  const session = new MarlunCore.InteractiveSession();
  const events: string[] = [];
  for (const name of [
    "session_camera_move",
    "session_voice_input",
    "session_realtime_asr_text",
    "session_send_message",
  ]) {
    session.on(name, (payload) => {
      // Object turns a missing payload into an empty object, so taking it apart can't throw.
      const { status, text, message, isFinal } = Object(payload);
      // A status of 0 counts as told, since ?? passes over only null and undefined.
      const told = status ?? text ?? message;
      events.push(`${name}${told === undefined ? "" : ` ${told}`}${isFinal ? " final" : ""}`);
    });
  }
  session.lifecycle?.on("onFinishOuted", () => events.push("finished"));
  const scene = await session.initDemonstration({
    shareCode: "share",
    displayInstanceId: "instance",
    interceptUserMessage: true,
  });
  MarlunRender.initTop(layer, { ...scene, interactiveSession: session });
  const captions: string[] = [];
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes)
      for (const { textContent } of addedNodes) captions.push(textContent ?? "");
  }).observe(layer.querySelector(".multi-bubble") as Element, { childList: true });
  Object.assign(stage, { session, layer, events, captions });
}
