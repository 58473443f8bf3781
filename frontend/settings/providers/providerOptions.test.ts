/*
 * Checks that a provider whose name was stored in one language still counts as added after the
 * language changes.
 */
import { expect, test } from "vitest";
import { getI18n, setLanguage } from "../../shell/i18n/language.ts";
import { createDefaultProviders } from "./providerCatalog.ts";
import { buildProviderGroups, isAlreadyAdded } from "./providerOptions.ts";

test("what was added in one language is known again in the other", () => {
  setLanguage("zh-CN");
  const providers = createDefaultProviders();
  for (const provider of providers) provider.enabled = provider.id === "zhipu";
  setLanguage("en-US");
  const options = buildProviderGroups(getI18n().settings).flatMap((group) => group.options);
  // The array must match in length too, so a second option wrongly counted as added fails the
  // test.
  expect(options.filter((option) => isAlreadyAdded(option, providers))).toMatchObject([{ id: "zhipu" }]);
});
