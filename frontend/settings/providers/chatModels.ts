import type { ProviderModel } from "../../../shared/providers.ts";

/** Models whose ids hold one of these make pictures and nothing else. */
const pictureModels = [
  ...["dall-e", "gpt-image", "imagen", "stable-diffusion", "flux", "kolors"],
  ...["seedream", "qwen-image", "wan2", "cogview"],
];

/** The smallest context window, in tokens. The agent's instructions and tools alone fill most of a smaller one. */
const LEAST_CONTEXT_WINDOW = 32_000;

export function hasWord(modelId: string, words: readonly string[]): boolean {
  const lowerCase = modelId.toLowerCase();
  return words.some((word) => lowerCase.includes(word));
}

export function makesOnlyPictures(modelId: string): boolean {
  return hasWord(modelId, pictureModels);
}

/** The first model with a context window large enough for the agent; if there is none, the first that can chat. */
export function firstChatModel(models: readonly ProviderModel[]): ProviderModel | undefined {
  const talking = models.filter(({ id }) => !makesOnlyPictures(id));
  return talking.find(hasRoomForAgent) ?? talking[0];
}

function hasRoomForAgent({ contextWindow, capabilityProfile }: ProviderModel): boolean {
  return (capabilityProfile?.contextWindow ?? contextWindow ?? Infinity) >= LEAST_CONTEXT_WINDOW;
}
