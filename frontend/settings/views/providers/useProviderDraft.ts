import { useRef, useState } from "react";
import type { ProviderModel } from "../../../../shared/providers.ts";
import { getI18n } from "../../../shell/i18n/language.ts";
import { checkProviderHealth, type HealthResult } from "../../providers/checkProviderHealth.ts";
import { fetchSubscriptionModels } from "../../providers/codexSubscription.ts";
import { fetchProviderModels } from "../../providers/fetchProviderModels.ts";
import { modelFromId } from "../../providers/providerCatalog.ts";
import { type ProviderOption, SUBSCRIPTION_OPTION } from "../../providers/providerOptions.ts";

/** What the user has entered for a provider that is not saved yet. */
export interface ProviderDraft {
  name: string;
  isNameEdited: boolean;
  baseUrl: string;
  apiKey: string;
  selectedModels: string[];
  fetchStatus: "idle" | "fetching" | "success" | "error";
  fetchError: string;
  fetchedModels: ProviderModel[];
  isTesting: boolean;
  testResult: HealthResult | null;
}

const emptyDraft: ProviderDraft = {
  name: "",
  isNameEdited: false,
  baseUrl: "",
  apiKey: "",
  selectedModels: [],
  fetchStatus: "idle",
  fetchError: "",
  fetchedModels: [],
  isTesting: false,
  testResult: null,
};

/** State and actions of the dialog that adds a provider. */
export function useProviderDraft() {
  const [option, setOption] = useState<ProviderOption | null>(null);
  const [draft, setDraft] = useState(emptyDraft);
  /** Increased when a change, such as another address, makes pending answers useless: `changeLater` drops them. */
  const question = useRef(0);

  const change = (patch: Partial<ProviderDraft>) => setDraft((current) => ({ ...current, ...patch }));

  const changeLater = async (answer: Promise<Partial<ProviderDraft>>) => {
    const asked = question.current;
    const patch = await answer;
    if (question.current === asked) change(patch);
  };

  /** Changes address or key. Results of tests with the old values are removed. */
  const changeConnection = (patch: Partial<Pick<ProviderDraft, "baseUrl" | "apiKey">>) => {
    question.current++;
    setDraft((current) => ({
      ...current,
      ...patch,
      fetchStatus: current.fetchStatus === "success" ? "success" : "idle",
      fetchError: "",
      isTesting: false,
      testResult: null,
    }));
  };

  /** Entering the key of a known provider also selects its usual models, unless the user has chosen some already. */
  const changeKey = (apiKey: string) => {
    changeConnection({ apiKey });
    if (option?.catalog && !draft.apiKey && draft.selectedModels.length === 0)
      change({ selectedModels: option.catalog.models.map(({ id }) => id) });
  };

  const reset = () => {
    question.current++;
    setOption(null);
    setDraft(emptyDraft);
  };

  const choose = (chosen: ProviderOption) => {
    question.current++;
    setOption(chosen);
    setDraft(({ name, isNameEdited }) => ({
      ...emptyDraft,
      name: isNameEdited ? name : chosen.label,
      isNameEdited,
      baseUrl: chosen.catalog?.baseUrl ?? "",
    }));
  };

  /** Goes back to the list of providers. What was entered stays until the user chooses one. */
  const changeOption = () => {
    question.current++;
    setOption(null);
  };

  const toggleModel = (modelId: string) =>
    change({
      selectedModels: draft.selectedModels.includes(modelId)
        ? draft.selectedModels.filter((id) => id !== modelId)
        : [...draft.selectedModels, modelId],
    });

  const fetchModels = () => {
    if (!option) return;
    change({ fetchStatus: "fetching", fetchedModels: [], fetchError: "" });
    void changeLater(readModels(option, draft));
  };

  const test = () => {
    if (!option) return;
    change({ isTesting: true, testResult: null });
    void changeLater(testDraft(option, draft));
  };

  return {
    option,
    draft,
    change,
    changeConnection,
    changeKey,
    reset,
    choose,
    changeOption,
    toggleModel,
    fetchModels,
    test,
  };
}

export type ProviderDraftControls = ReturnType<typeof useProviderDraft>;

async function readModels(option: ProviderOption, draft: ProviderDraft): Promise<Partial<ProviderDraft>> {
  const texts = getI18n().settingsExtras.aiServices;
  const failed = (fetchError: string) => ({ fetchStatus: "error" as const, fetchError });
  const fetched = (models: ProviderModel[]) => ({
    fetchStatus: "success" as const,
    fetchedModels: models,
    selectedModels: models.map(({ id }) => id),
  });
  if (option.id === SUBSCRIPTION_OPTION) {
    try {
      const models = await fetchSubscriptionModels();
      return models.length > 0 ? fetched(models) : failed(texts.modelCatalogEmpty);
    } catch (error) {
      return failed(error instanceof Error ? error.message : String(error));
    }
  }
  const { name, baseUrl, apiKey } = draft;
  const result = await fetchProviderModels(baseUrl, apiKey, option.format, { name, baseUrl });
  if (!result.success) return failed(result.error || texts.fetchFailed);
  return result.models.length > 0 ? fetched(result.models) : failed(texts.modelsNotFetched);
}

async function testDraft(option: ProviderOption, draft: ProviderDraft): Promise<Partial<ProviderDraft>> {
  const testResult = await checkProviderHealth({
    id: "_test",
    source: "custom",
    name: "",
    enabled: true,
    apiFormat: option.format,
    baseUrl: draft.baseUrl.trim(),
    apiKey: draft.apiKey.trim(),
    models: draft.selectedModels.slice(0, 1).map((id) => modelFromId(id)),
    status: "unchecked",
    sortOrder: 0,
  });
  return { isTesting: false, testResult };
}
