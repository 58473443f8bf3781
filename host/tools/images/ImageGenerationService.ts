import { rm } from "node:fs/promises";
import { makeFolder } from "../../../runtime/files/atomicFile.ts";
import type { ImageModelRegistry } from "../../../runtime/models/ImageModelRegistry.ts";
import type { TextPart } from "../../../runtime/models/types.ts";
import { isModelPicture } from "../../../shared/fileTypes.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { ImageHttp, type Json } from "./ImageHttp.ts";
import type { ImageRequest, ImageSource } from "./ImageRequest.ts";
import type { ImageApiStyle, ImageGenerationRoute } from "./imageRoute.ts";
import { extractImageSources } from "./imageSources.ts";
import { nativeImageAdapters } from "./nativeImageAdapters.ts";
import {
  describeMissingOpenAIImage,
  requestChatCompletion,
  requestImagesApi,
  requestResponse,
  revisedPromptsIn,
} from "./openAIImageRequests.ts";
import { type GeneratedImage, type ImageBlock, imageBlock, saveImage } from "./pictureFiles.ts";

export type ImageGenerationRequest = ImageGenerationRoute &
  ImageRequest & {
    outputDir: string;
    /** The beginning of the file names. */
    filename?: string | undefined;
  };

/** First a text, then a block for each saved picture. */
export type GenerationResult = ((TextPart | ImageBlock) & { filePath?: string })[];

/** Has an image model draw pictures, and saves them. Each request says through which API the model is reached. */
export class ImageGenerationService {
  readonly #http: ImageHttp;
  readonly #models: ImageModelRegistry;

  constructor(fetchFrom: typeof fetch, models: ImageModelRegistry) {
    this.#http = new ImageHttp(fetchFrom);
    this.#models = models;
  }

  async supportsModel(providerId: string, modelId: string): Promise<boolean> {
    if (!this.#models.getModel(providerId, modelId)) await this.#models.refresh(providerId).catch(() => {});
    return this.#models.getModel(providerId, modelId) !== undefined;
  }

  async generate(request: ImageGenerationRequest): Promise<GenerationResult> {
    await makeFolder(request.outputDir);
    if (request.providerId === "native-image") return this.#throughVendorApi(request, request.apiStyle);
    return request.providerId === "openai" ? this.#throughResponses(request) : this.#throughChat(request);
  }

  async #throughResponses(request: ImageGenerationRequest): Promise<GenerationResult> {
    const answers: Json[] = [];
    const errors = new Set<string>();
    const saved = await this.#attempt(request, async (missing) => {
      let answer = await requestResponse(this.#http, missing, true);
      if (extractImageSources(answer).length === 0)
        answer = await requestResponse(this.#http, missing, false);
      answers.push(answer);
      const sources = extractImageSources(answer);
      if (sources.length > 0) return sources;
      const lastAnswer = await remembering(errors, requestImagesApi(this.#http, missing));
      answers.push(lastAnswer);
      return extractImageSources(lastAnswer);
    });
    if (saved.length > 0) return toolOutput(saved, answers.flatMap(revisedPromptsIn));
    throw new Error(describeMissingOpenAIImage(request.model, answers) + listed("；Images API：", errors));
  }

  async #throughChat(request: ImageGenerationRequest): Promise<GenerationResult> {
    const errors = new Set<string>();
    const saved = await this.#attempt(request, async (missing) => {
      const sources = extractImageSources(
        await remembering(errors, requestChatCompletion(this.#http, missing)),
      );
      if (sources.length > 0) return sources;
      return extractImageSources(
        await remembering(errors, requestImagesApi(this.#http, missing, request.model)),
      );
    });
    if (saved.length > 0) return toolOutput(saved, []);
    throw new Error(`托管图片模型没有返回可识别的图片${listed("：", errors)}`);
  }

  /**
   * Repeats the request until there are enough pictures, at most as often as pictures are wanted. Each request only
   * asks for the missing ones, because every picture costs money.
   */
  async #attempt(
    request: ImageGenerationRequest,
    findSources: (missing: ImageRequest) => Promise<ImageSource[]>,
  ): Promise<GeneratedImage[]> {
    const { count, signal } = request;
    const saved: GeneratedImage[] = [];
    for (let attempt = 0; attempt < count && saved.length < count; attempt++) {
      const sources = await findSources({ ...request, count: count - saved.length });
      signal.throwIfAborted();
      for (const source of sources) {
        saved.push(...(await this.#materialize(source, request, count > 1 ? saved.length + 1 : undefined)));
      }
    }
    return saved;
  }

  /** Saves all pictures. If one fails, those already saved are deleted. */
  async #throughVendorApi(request: ImageGenerationRequest, style: ImageApiStyle): Promise<GenerationResult> {
    const { signal } = request;
    const { sources, notes } = await nativeImageAdapters[style](this.#http, request);
    const saved: GeneratedImage[] = [];
    try {
      for (const [index, source] of sources.entries()) {
        signal.throwIfAborted();
        const number = sources.length > 1 ? index + 1 : undefined;
        saved.push(...(await this.#materialize(source, request, number)));
      }
    } catch (error) {
      await Promise.allSettled(saved.map(({ filePath }) => rm(filePath)));
      throw error;
    }
    return toolOutput(saved, notes);
  }

  async #materialize(
    source: ImageSource,
    { outputDir, filename, signal }: ImageGenerationRequest,
    number: number | undefined,
  ): Promise<GeneratedImage[]> {
    const name = filename && number ? `${filename}-${number}` : filename;
    const bytes =
      "url" in source ? await this.#http.download(source.url, signal) : Buffer.from(source.data, "base64");
    const image = await saveImage(bytes, outputDir, name);
    return image ? [image] : [];
  }
}

/**
 * Collects the error of a request, and gives an empty answer instead. The errors are only reported if there is no
 * picture in the end.
 */
async function remembering(errors: Set<string>, answer: Promise<Json>): Promise<Json> {
  try {
    return await answer;
  } catch (error) {
    errors.add(messageOf(error));
    return {};
  }
}

function listed(heading: string, errors: ReadonlySet<string>): string {
  return errors.size > 0 ? heading + [...errors].join("；") : "";
}

function toolOutput(saved: readonly GeneratedImage[], notes: readonly string[]): GenerationResult {
  if (saved.length === 0) throw new Error("Tavo 图片模型没有返回图片内容");
  const lines = [
    `✅ 已通过 Tavo 生成并保存 ${saved.length} 张图片`,
    ...saved.map(({ filePath }, index) => `图片 ${index + 1} 已保存到: ${filePath}`),
    ...notes,
  ];
  const blocks = saved.map((image, index) => {
    const { mimeType, filePath } = image;
    if (isModelPicture(mimeType)) return imageBlock(image);
    return { type: "text" as const, text: `图片 ${index + 1}（${mimeType}）无法传递给模型`, filePath };
  });
  return [{ type: "text", text: lines.join("\n") }, ...blocks];
}
