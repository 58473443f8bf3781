import { expect, test } from "vitest";
import { modelFromId } from "../../settings/providers/providerCatalog.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { prepareImageModel } from "./configuredModels.ts";

test("pictures need no visit to the settings: the first model that makes some is taken", async () => {
  const { updateProvider, setImageGenerationModel } = useSettingsStore.getState();
  const models = ["deepseek-chat", "gpt-image-2", "gpt-image-2.5"].map((id) => modelFromId(id));
  updateProvider("openai", { enabled: true, apiKey: "k", models });
  const chosen = async () => (await prepareImageModel())?.model;
  expect(await chosen()).toBe("gpt-image-2");
  setImageGenerationModel("openai", "gone");
  expect(await chosen()).toBe("gpt-image-2");
  setImageGenerationModel("openai", "gpt-image-2.5");
  expect(await chosen()).toBe("gpt-image-2.5");
});
