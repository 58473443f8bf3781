import { expect, test } from "vitest";
import { FrontendConfirmationService } from "./FrontendConfirmationService.ts";

test("questions are answered in the order they were asked, each once", async () => {
  const service = new FrontendConfirmationService();
  const shown: (string | undefined)[] = [];
  service.subscribe(() => shown.push(service.getSnapshot()?.options.title));
  const first = service.confirm({ title: "first", message: "" });
  const second = service.confirm({ title: "second", message: "" });
  const { id } = service.getSnapshot() ?? { id: 0 };
  service.resolve(id, true);
  // A second press on a dialog that is fading out must not answer the next question.
  service.resolve(id, true);
  expect(shown).toEqual(["first", "first", "second"]);
  service.resolve(service.getSnapshot()?.id ?? 0, false);
  expect([await first, await second]).toEqual([true, false]);
});
