import { expect, test, vi } from "vitest";
import { PanelFullscreenController } from "./PanelFullscreenController.ts";

/** A document whose request for the full screen is answered when the test says so. */
function scene(alreadyFullscreen: object | null = null) {
  const answer = Promise.withResolvers<void>();
  const change = (element: object | null) => {
    document.fullscreenElement = element;
    document.dispatchEvent(new Event("fullscreenchange"));
  };
  const documentElement: { requestFullscreen: () => Promise<void> } = {
    requestFullscreen: vi.fn(() => answer.promise.then(() => change(documentElement))),
  };
  const document = Object.assign(new EventTarget(), {
    documentElement,
    fullscreenElement: alreadyFullscreen,
    exitFullscreen: async (): Promise<void> => change(null),
  });
  const onExit = vi.fn();
  const controller = new PanelFullscreenController(document as unknown as Document, onExit);
  return { document, controller, onExit, answer };
}

test("asks once, and tells when the user leaves the full screen", async () => {
  const { document, controller, onExit, answer } = scene();
  const entering = controller.enter();
  expect(controller.enter()).toBe(entering);
  answer.resolve();
  await entering;
  await document.exitFullscreen();
  expect(onExit).toHaveBeenCalledOnce();
});

test("closed while it asks, it leaves the full screen as soon as it has it", async () => {
  const { document, controller, onExit, answer } = scene();
  const entering = controller.enter();
  controller.close();
  answer.resolve();
  await entering;
  expect(document.fullscreenElement).toBeNull();
  expect(onExit).not.toHaveBeenCalled();
});

test("passes a refusal on, and asks again the next time", async () => {
  const { document, controller, answer } = scene();
  answer.reject(new Error("no gesture"));
  for (const _try of [1, 2]) await expect(controller.enter()).rejects.toThrow("no gesture");
  expect(document.documentElement.requestFullscreen).toHaveBeenCalledTimes(2);
});

test("leaves alone a full screen that is not its own", async () => {
  const presentation = {};
  const { document, controller } = scene(presentation);
  await controller.enter();
  controller.close();
  expect(document.fullscreenElement).toBe(presentation);
});
