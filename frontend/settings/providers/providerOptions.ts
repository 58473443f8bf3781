import type { ApiFormat, ProviderConfig } from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { type CatalogProvider, PROVIDER_CONFIGS } from "./providerCatalog.ts";
import { isCodexSubscriptionProvider } from "./providerSelection.ts";

/** One entry of the list in the dialog that adds a provider. */
export interface ProviderOption {
  id: string;
  label: string;
  format: ApiFormat;
  /** The known provider. Absent when the user enters an endpoint of his own. */
  catalog?: CatalogProvider;
}

export interface ProviderOptionGroup {
  key: "cloud" | "custom";
  label: string;
  options: ProviderOption[];
}

export const SUBSCRIPTION_OPTION = "openai-codex";

const cloudProviders = [
  "deepseek",
  "zhipu",
  "volcengine",
  "bailian",
  "moonshot",
  "minimax",
  "siliconflow",
  "xiaomi",
  "openai",
  SUBSCRIPTION_OPTION,
  "openrouter",
] as const;

export function buildProviderGroups(texts: ReturnType<typeof getI18n>["settings"]): ProviderOptionGroup[] {
  return [
    {
      key: "cloud",
      label: texts.cloudProviders,
      options: cloudProviders.map((id) => {
        const catalog: CatalogProvider = PROVIDER_CONFIGS[id];
        return { id, label: catalog.name, format: catalog.apiFormat, catalog };
      }),
    },
    {
      key: "custom",
      label: texts.customProviders,
      options: [
        { id: "custom-openai", label: texts.customApiOpenai, format: "openai-compatible" },
        { id: "custom-responses", label: texts.customApiResponses, format: "openai-responses" },
      ],
    },
  ];
}

/**
 * The user's provider that belongs to this option, if there is one. It is not found by its name, which may be in
 * another language or changed by the user.
 */
export function providerOf(
  { id, catalog }: ProviderOption,
  providers: readonly ProviderConfig[],
): ProviderConfig | undefined {
  if (!catalog) return undefined;
  return (
    providers.find((provider) => provider.id === id) ??
    providers.find((provider) =>
      id === SUBSCRIPTION_OPTION
        ? isCodexSubscriptionProvider(provider)
        : provider.source === "builtin" && provider.baseUrl === catalog.baseUrl,
    )
  );
}

export function isAlreadyAdded(option: ProviderOption, providers: readonly ProviderConfig[]): boolean {
  const provider = providerOf(option, providers);
  return provider !== undefined && (provider.enabled || provider.apiKey.trim() !== "");
}

/** For each provider the web page on which users get their API keys. */
const keyPages: Record<string, string> = {
  volcengine: "https://console.volcengine.com/ark",
  bailian: "https://bailian.console.aliyun.com",
  openai: "https://platform.openai.com/api-keys",
  deepseek: "https://platform.deepseek.com/api_keys",
  moonshot: "https://platform.moonshot.cn/console/api-keys",
  zhipu: "https://open.bigmodel.cn/usercenter/apikeys",
  minimax: "https://platform.minimaxi.com/user-center/basic-information/interface-key",
  siliconflow: "https://cloud.siliconflow.cn/account/ak",
  xiaomi: "https://platform.xiaomimimo.com",
  openrouter: "https://openrouter.ai/settings/keys",
};

export interface ProviderGuide {
  hint: string;
  url: string;
  urlLabel: string;
}

/** How to get an API key, by the provider's id in the catalogue. */
export function getProviderGuides(): Record<string, ProviderGuide> {
  const { providerGuides, getApiKey } = getI18n().appShell.aiServices;
  return Object.fromEntries(
    Object.entries(providerGuides).flatMap(([id, hint]) => {
      const url = keyPages[id];
      return url ? [[id, { hint, url, urlLabel: getApiKey }]] : [];
    }),
  );
}
