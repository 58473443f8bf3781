import { existsSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import { Reply } from "../support/cloud/StandIn.ts";
import { eventStream } from "../support/cloud/TestSpeech.ts";
import { closeSettings } from "../support/connectModel.ts";
import { lacks } from "../support/systemPackages.ts";
import { noise, quieter, silence, tone } from "../support/TestMicrophone.ts";
import { VoiceWindow } from "./VoiceWindow.ts";

const CHINESE = "帮我找德国的灯具客户";
const ENGLISH = "Please find lamp importers in Northern Germany for me";
const SHORT = "只要汉堡的";

describe.skipIf(lacks("espeak-ng"))("the voice panel", () => {
  let app: VoiceWindow;
  beforeAll(async () => {
    app = await VoiceWindow.open();
  });
  afterAll(() => app?.close());

  test("asks for the gateway's key, and says what keeps it from listening until that is mended", async () => {
    const { page, pages } = app;
    const model = join(pages, "vad", "silero_vad_v5.onnx");
    renameSync(model, `${model}.away`);
    await app.openPanel();
    expect(await app.openMicrophones()).toBe(0);
    expect(await accessibilityFaults(page)).toEqual([]);
    await page.getByLabel("Speech service key").fill("mistyped");
    await app.press("Save and start");
    await app.sees("Failed to load the on-device speech model (404)");
    await expect.poll(() => app.openMicrophones()).toBe(0);
    renameSync(`${model}.away`, model);
    await app.press("Reconnect microphone");
    await app.listens();

    const browser = await page.context().newCDPSession(page);
    const setMicrophone = (setting: string) =>
      browser.send("Browser.setPermission", {
        origin: new URL(page.url()).origin,
        permission: { name: "microphone" },
        setting: setting as "granted",
      });
    await setMicrophone("denied");
    await app.reconnect();
    await app.sees(/Microphone permission denied/);
    await setMicrophone("granted");
    await app.press("Reconnect microphone");
    await app.listens();
  });

  test("a key that the gateway does not take can be changed, and what was said is not lost by it", async () => {
    const { page, speech, microphone } = app;
    const sentence = speech.teach(CHINESE);
    await microphone.hear(silence(3), sentence, silence(6), sentence, silence(2));
    await app.reconnect();
    await app.sees("Speech recognition API returned 401: invalid key");
    await app.press("Change key");
    await microphone.hear(silence(1));
    await page.getByLabel("Speech service key").fill(speech.key);
    await app.press("Save and start");
    await app.listens();
    await app.press("Transcribe again");
    await app.confirmBar.getByText(CHINESE).waitFor();
    await app.press("Cancel");
    speech.heard.length = 0;
  });

  test("hears each sentence whole, also a quiet one, and neither noise nor a tone", async () => {
    const { speech, microphone } = app;
    await microphone.hear(
      silence(8),
      speech.teach(CHINESE),
      silence(2),
      noise(1),
      silence(1),
      tone(1),
      silence(2),
      speech.teach(ENGLISH),
      silence(3),
      quieter(speech.teach(SHORT), 30),
      silence(2),
    );
    await app.reconnect();
    await expect.poll(() => speech.heard).toHaveLength(3);
    expect(speech.heard).toEqual([CHINESE, ENGLISH, SHORT]);
    expect(speech.service.refusals).toEqual([]);
    await app.confirmBar.getByText([CHINESE, ENGLISH, SHORT].join(" "), { exact: true }).waitFor();
  });

  test.each<[string, object, string]>([
    ["500 without a word", new Reply(500), "Speech recognition API returned 500"],
    [
      "an error in mid-stream",
      eventStream('data: {"choices":[{"delta":{"content":"帮我"}}]}\n', 'data: {"error":{"code":"quota"}}\n'),
      "Speech recognition failed: quota",
    ],
    ["nothing but filler", eventStream('data: {"delta":"嗯，啊。"}\n'), "I did not catch that"],
  ])("a recognition that ends with %s is told, and the next one works", async (_, answer, notice) => {
    app.speech.disturbRecognition(answer);
    await app.press("Transcribe again");
    await app.sees(notice);
    const before = app.speech.heard.length;
    await app.press("Transcribe again");
    await expect.poll(() => app.speech.heard.length).toBe(before + 1);
  });

  test("what is heard can be read while it is recognised, and then waits to be sent with what was said before", async () => {
    const rest = Promise.withResolvers<void>();
    async function* pieces() {
      yield 'data: {"delta":"帮我找"}\n';
      await rest.promise;
      yield 'data: {"delta":"灯具客户"}\n';
    }
    app.speech.disturbRecognition(new Reply(200, pieces(), { "Content-Type": "text/event-stream" }));
    await app.press("Transcribe again");
    await app.panel.getByRole("status").getByText("帮我找", { exact: true }).waitFor();
    rest.resolve();
    await app.confirmBar.getByText([CHINESE, ENGLISH, "帮我找灯具客户"].join(" "), { exact: true }).waitFor();
  });

  test("a recognition that never ends is given up after 45 seconds", async () => {
    const { page, speech } = app;
    const limit = await page.evaluateHandle(() => {
      const wait = window.setTimeout;
      const limit = { end: () => {} };
      const holdBack = (run: () => void, time?: number) => {
        if (time !== 45_000) return wait(run, time);
        window.setTimeout = wait;
        limit.end = run;
        return 0;
      };
      window.setTimeout = holdBack as typeof wait;
      return limit;
    });
    const before = speech.recognitions.length;
    speech.disturbRecognition("hang");
    await app.press("Transcribe again");
    await expect.poll(() => speech.recognitions.length).toBe(before + 1);
    await limit.evaluate(({ end }) => end());
    await app.sees("Transcription timed out");
  });

  test("works in its own project, and says the first sentence while the model still writes", async () => {
    const { speech, model, host } = app;
    const folder = join(host.home, "Documents", "Tavo", "Projects", "数字人");
    const rest = Promise.withResolvers<void>();
    const write = { toolCall: "write", arguments: { path: "found.md", content: "Nordstern" } };
    model.play(
      ["[口播]好的，我来查一下。[/口播]", write],
      ["[口播]找到了三家公司。", rest.promise, "最大的在汉堡。[/口播]\n\n1. Nordstern Licht\n"],
    );
    await app.page.getByRole("button", { name: "Send" }).dblclick();
    await expect.poll(() => speech.said).toEqual(["好的，我来查一下。", "找到了三家公司。"]);
    expect(readFileSync(join(folder, "AGENTS.md"), "utf8")).toContain("[口播]");
    expect(existsSync(join(folder, "found.md"))).toBe(true);

    // The second question joins the run.
    await app.say(CHINESE);
    const joined = app.page.waitForResponse(/\/chat\/steer$/);
    await app.press("Send");
    model.play(["[口播]汉堡只有一家。[/口播]"]);
    expect((await joined).ok()).toBe(true);
    rest.resolve();
    await expect.poll(() => speech.said).toContain("汉堡只有一家。");
    expect(speech.said.filter((text, place) => speech.said.indexOf(text) !== place)).toEqual([]);
    await app.sees("Nordstern Licht");
    expect(model.requests).toHaveLength(3);
    expect(model.refusals).toEqual([]);
    expect(await accessibilityFaults(app.page)).toEqual([]);
  });

  test("falls silent at once when it is told to, until the next question", async () => {
    const { speech, model } = app;
    await app.say(ENGLISH);
    const rest = Promise.withResolvers<void>();
    const long = "这是一个很长的句子，它要说上好几秒钟，这样用户就有时间打断它。";
    model.play(
      [`[口播]${long}`, rest.promise, "这一句不应该再说出来。[/口播]"],
      ["[口播]这是新的回答。[/口播]"],
    );
    await app.press("Send");
    await app.press("Stop playback and ask");
    await app.sees("Playback stopped — ask a new question");
    rest.resolve();
    await app.page.getByRole("button", { name: "Stop generating" }).waitFor({ state: "detached" });
    await app.say(SHORT);
    await app.press("Send");
    await expect.poll(() => speech.said.at(-1)).toBe("这是新的回答。");
    expect(speech.said).not.toContain("这一句不应该再说出来。");
  });

  test("for a voice that never comes the user is left unheard only once", async () => {
    const { speech, model } = app;
    const synthesis = () => speech.service.requestsTo("/v1/audio/speech").length;
    await app.say(CHINESE);
    const endLimits = await app.holdLimits();
    const before = synthesis();
    speech.disturbSynthesis("hang");
    model.play(["[口播]第一句说不出来。第二句也不必再等。[/口播]"]);
    await app.press("Send");
    await expect.poll(synthesis).toBe(before + 1);
    await endLimits();
    await app.sees("Listening — pauses are detected automatically");
    expect(synthesis()).toBe(before + 1);
  });

  test("a report opens on the whole screen, and cannot reach the page", async () => {
    const { page, model, speech, host } = app;
    const script = `try { parent.document.title = "taken"; out.textContent = "reached"; } catch { out.textContent = "kept apart"; }`;
    const remove = `rm -r ${join(host.home, "Documents")}`;
    const asking = "I would like to tidy up your documents, please confirm it.";
    model.play([asking, { toolCall: "bash", arguments: { command: remove } }]);
    model.play([
      `[口播]报告做好了。请看屏幕上的表格。[/口播]\n\`\`\`html\n<h1>Report</h1><p id="out"></p><script>${script}</script>\n\`\`\``,
    ]);
    await app.say(CHINESE);
    await app.press("Send");
    // Whoever stands across the room hears that he is asked. The question itself stands above the panel.
    await expect.poll(() => speech.said.join(" ")).toContain(asking);
    // A sentence without sound is left out.
    speech.disturbSynthesis(new Reply(200));
    await page.getByRole("alertdialog").getByRole("button", { name: "Deny" }).click();
    await expect.poll(() => speech.said.at(-1)).toBe("请看屏幕上的表格。");
    expect(speech.said).not.toContain("报告做好了。");
    await app.press("Expand report");
    const report = page.getByRole("dialog", { name: "Result report" }).frameLocator("iframe");
    await report.getByText("kept apart").waitFor();
    await app.press("Collapse report");
    await app.panel.waitFor();
  });

  test("what was said while no model can run waits in the composer", async () => {
    const { page } = app;
    await app.closePanel();
    await app.press("Settings");
    await page.getByRole("switch", { name: "Enable DeepSeek" }).click();
    await closeSettings(page);
    await app.openPanel();
    await app.say(ENGLISH);
    await app.press("Send");
    await app.panel.waitFor({ state: "detached" });
    await page.getByRole("switch", { name: "Enable DeepSeek" }).click();
    await closeSettings(page);
    await page.locator("main .composer-editor", { hasText: ENGLISH }).waitFor();
    await app.openPanel();
  });

  test("lets go of the microphone, whenever it is closed", async () => {
    await app.closePanel();
    await expect.poll(() => app.openMicrophones()).toBe(0);
    await app.openPanel();
    // Still starting.
    await app.closePanel();
    await expect.poll(() => app.openMicrophones()).toBe(0);
    await app.openPanel();
    await app.listens();
    expect(await app.openMicrophones()).toBe(2);
    await app.page.evaluate(() => document.exitFullscreen());
    await app.panel.waitFor({ state: "detached" });
    await expect.poll(() => app.openMicrophones()).toBe(0);
  });
});
