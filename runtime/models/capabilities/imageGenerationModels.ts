import type { ProviderIdentity } from "./ProviderIdentity.ts";

type NativeImageApi = "openai" | "gemini" | "dashscope" | "ark";

/** What a model accepts through its vendor's own image API. */
interface ImageGenerationModelEntry {
  id: string;
  aliases?: readonly string[];
  api: NativeImageApi;
  /** The size is given as width and height in pixels, or as one of the names in `tiers`. */
  sizeRange?: { separator: "x" | "*"; allowAuto?: boolean; tiers?: readonly string[] };
  /** Models with this list take an aspect ratio, not a size in pixels. */
  aspectRatios?: readonly string[];
  imageSizes?: readonly string[];
  /** Most images that one call may ask for. */
  nMax: number;
  maxReferenceImages: number;
  inputFormats: readonly string[];
  inputMaxBytes: number;
  /** Whether a request may ask for a level of quality. */
  quality?: boolean;
}

const MiB = 1024 * 1024;

const GEMINI_ASPECTS = ["1:1", "2:3", "3:2", "3:4", "4:3", "4:5", "5:4", "9:16", "16:9", "21:9"];
const GEMINI_EXTENDED_ASPECTS = [
  ...["1:1", "1:4", "1:8", "2:3", "3:2", "3:4", "4:1", "4:3"],
  ...["4:5", "5:4", "8:1", "9:16", "16:9", "21:9"],
];

const gpt = {
  api: "openai",
  sizeRange: { separator: "x", allowAuto: true },
  nMax: 10,
  maxReferenceImages: 16,
  inputFormats: ["PNG", "WEBP", "JPEG"],
  inputMaxBytes: 50 * MiB,
  quality: true,
} as const;
const gemini = {
  api: "gemini",
  aspectRatios: GEMINI_ASPECTS,
  nMax: 8,
  maxReferenceImages: 14,
  inputFormats: ["PNG", "JPEG", "WEBP", "HEIC", "HEIF"],
  inputMaxBytes: 100 * MiB,
} as const;
const qwen = {
  api: "dashscope",
  sizeRange: { separator: "*" },
  nMax: 6,
  maxReferenceImages: 3,
  inputFormats: ["JPG", "JPEG", "PNG", "BMP", "TIFF", "WEBP", "GIF"],
  inputMaxBytes: 10 * MiB,
} as const;
const seedream = {
  api: "ark",
  nMax: 1,
  maxReferenceImages: 14,
  inputFormats: ["JPEG", "PNG", "WEBP", "BMP", "TIFF", "GIF", "HEIC", "HEIF"],
  inputMaxBytes: 30 * MiB,
} as const;
const seedreamSizes = (...tiers: string[]) => ({ separator: "x", tiers }) as const;

const MODELS: readonly ImageGenerationModelEntry[] = [
  { id: "gpt-image-2.5-flare", aliases: ["gpt-image-2.5"], ...gpt },
  { id: "gpt-image-2.5-sunburst", ...gpt },
  { id: "gpt-image-2", ...gpt },
  { id: "gemini-3-pro-image", aliases: ["nano-banana-pro"], ...gemini, imageSizes: ["1K", "2K", "4K"] },
  {
    id: "gemini-3.1-flash-image",
    aliases: ["nano-banana-2"],
    ...gemini,
    aspectRatios: GEMINI_EXTENDED_ASPECTS,
    imageSizes: ["512px", "1K", "2K", "4K"],
  },
  { id: "gemini-3.1-flash-lite-image", aliases: ["nano-banana-2-lite"], ...gemini, imageSizes: ["1K"] },
  { id: "gemini-2.5-flash-image", aliases: ["nano-banana"], ...gemini, maxReferenceImages: 3 },
  { id: "qwen-image-3.0-pro", ...qwen },
  { id: "qwen-image-3.0", ...qwen },
  { id: "qwen-image-2.0-pro", ...qwen },
  { id: "qwen-image-2.0", ...qwen },
  {
    id: "doubao-seedream-5-0-pro-260628",
    aliases: ["seedream-5-pro", "doubao-seedream-5-0-pro-260128"],
    ...seedream,
    sizeRange: seedreamSizes("1K", "1.5K", "2K"),
    maxReferenceImages: 10,
  },
  {
    id: "doubao-seedream-5-0-260128",
    aliases: ["seedream-5", "seedream", "doubao-seedream-5-0-lite-260128", "seedream-5-lite"],
    ...seedream,
    sizeRange: seedreamSizes("2K", "3K", "4K"),
  },
  {
    id: "doubao-seedream-4-5-251128",
    aliases: ["seedream-4-5"],
    ...seedream,
    sizeRange: seedreamSizes("2K", "4K"),
  },
  {
    id: "doubao-seedream-4-0-250828",
    aliases: ["seedream-4"],
    ...seedream,
    sizeRange: seedreamSizes("1K", "2K", "4K"),
  },
];

/** What a provider's id, name or address contains when it speaks a vendor's own image API. */
const signs: Record<NativeImageApi, readonly string[]> = {
  openai: ["openai"],
  gemini: ["gemini", "google", "generativelanguage.googleapis"],
  dashscope: ["dashscope.aliyuncs", "aliyun", "百炼"],
  ark: ["volcengine", "byteplus", "火山", "ark.cn-beijing", "ark.ap-southeast"],
};

class ImageGenerationCapabilityRegistry {
  readonly #rows = new Map<string, ImageGenerationModelEntry>();

  constructor(models: readonly ImageGenerationModelEntry[] = MODELS) {
    for (const row of models) {
      for (const id of [row.id, ...(row.aliases ?? [])]) this.#rows.set(id.toLowerCase(), row);
    }
  }

  /** Finds a model by any of its names, with or without a vendor in front. */
  find(modelId: string): ImageGenerationModelEntry | undefined {
    const id = modelId.trim().toLowerCase();
    return this.#rows.get(id.slice(id.indexOf("/") + 1));
  }

  /** The image API through which this provider offers the model. */
  nativeApi(
    provider: ProviderIdentity | undefined,
    modelId: string,
  ): "openrouter" | NativeImageApi | undefined {
    const api = this.find(modelId)?.api;
    if (!api) return undefined;
    const { id = "", name = "", baseUrl = "" } = provider ?? {};
    const text = `${id} ${name} ${baseUrl}`.toLowerCase();
    if (text.includes("openrouter")) return "openrouter";
    return signs[api].some((sign) => text.includes(sign)) ? api : undefined;
  }
}

export const imageGenerationCapabilityRegistry = new ImageGenerationCapabilityRegistry();
