import { resolveOpenAIBaseUrl } from "../../../runtime/models/catalogue/builtinProviders.ts";
import { recordOf, recordsIn } from "../../../shared/looseValues.ts";
import type { ImageHttp, Json } from "./ImageHttp.ts";
import { dataUrlOf, type FoundImages, type ImageRequest } from "./ImageRequest.ts";
import type { ImageApiStyle } from "./imageRoute.ts";
import { extractSources, rawBase64 } from "./imageSources.ts";
import { editsForm, openAIEndpoint } from "./openAIImageRequests.ts";

/** Gets all pictures with one request to a vendor's own image API. Fails if the answer has none. */
type NativeImageAdapter = (http: ImageHttp, request: ImageRequest) => Promise<FoundImages>;

export const nativeImageAdapters: Record<ImageApiStyle, NativeImageAdapter> = {
  openai(http, request) {
    const { model, prompt, count, size, quality, referenceImages } = request;
    const [path, body] =
      referenceImages.length > 0
        ? ["/images/edits", editsForm(request)]
        : ["/images/generations", { model, prompt, n: count, size, quality }];
    return askInOpenAIStyle(http, request, openAIEndpoint(request, path), body);
  },

  async gemini(http, request) {
    const { apiKey, model, prompt, count, aspectRatio, imageSize, referenceImages } = request;
    const pictures = referenceImages.map(({ mimeType, data }) => ({
      inline_data: { mime_type: mimeType, data },
    }));
    const { candidates } = await http.post(request, {
      label: "Gemini 图片接口",
      url: `${rootOf(request, "/v1beta")}/models/${encodeURIComponent(model)}:generateContent`,
      headers: { "x-goog-api-key": apiKey },
      body: {
        contents: [{ role: "user", parts: [...pictures, { text: prompt }] }],
        generationConfig: {
          responseModalities: ["IMAGE"],
          candidateCount: count,
          imageConfig: aspectRatio || imageSize ? { aspectRatio, imageSize } : undefined,
        },
      },
    });
    const sources = recordsIn(candidates)
      .flatMap(({ content }) => recordsIn(recordOf(content).parts))
      .flatMap((part) => rawBase64(recordOf(part.inlineData ?? part.inline_data).data) ?? []);
    if (sources.length === 0) throw new Error("Gemini 没有返回图片，模型可能拒绝了本次生成");
    return { sources, notes: [] };
  },

  async dashscope(http, request) {
    const { model, prompt, count, size, referenceImages } = request;
    const content = [...referenceImages.map((image) => ({ image: dataUrlOf(image) })), { text: prompt }];
    const { output } = await http.post(request, {
      label: "百炼图片接口",
      url: `${rootOf(request, "/api/v1")}/services/aigc/multimodal-generation/generation`,
      body: {
        model,
        input: { messages: [{ role: "user", content }] },
        parameters: { n: count, watermark: false, size: size?.replace(/^(\d+)x(\d+)$/i, "$1*$2") },
      },
    });
    const sources = recordsIn(recordOf(output).choices).flatMap(({ message }) =>
      extractSources(recordOf(message).content),
    );
    if (sources.length === 0) throw new Error("百炼图片接口没有返回可识别的图片");
    return { sources, notes: [] };
  },

  ark(http, request) {
    const { model, prompt, size, referenceImages } = request;
    const image = referenceImages.length > 0 ? referenceImages.map(dataUrlOf) : undefined;
    const url = `${rootOf(request, "/api/v3")}/images/generations`;
    return askInOpenAIStyle(http, request, url, { model, prompt, watermark: false, size, image });
  },

  openrouter(http, request) {
    const { model, prompt, count, size, quality, referenceImages } = request;
    const references = referenceImages.map((image) => ({ image_url: { url: dataUrlOf(image) } }));
    return askInOpenAIStyle(http, request, `${rootOf(request, "/api/v1")}/images`, {
      model,
      prompt,
      n: count,
      size,
      quality,
      input_references: references.length > 0 ? references : undefined,
    });
  },
};

async function askInOpenAIStyle(
  http: ImageHttp,
  request: ImageRequest,
  url: string,
  body: Json | FormData,
): Promise<FoundImages> {
  const { data } = await http.post(request, { label: "图片生成接口", url, body });
  const sources = extractSources(data);
  if (sources.length === 0) throw new Error("图片服务没有返回可识别的图片");
  const notes = recordsIn(data).flatMap(({ revised_prompt: revised }) =>
    typeof revised === "string" ? `模型优化后的提示词：${revised}` : [],
  );
  return { sources, notes };
}

/**
 * The base address of the vendor's image API. The user has configured the address for chats, which two of the vendors
 * have under a separate path.
 */
function rootOf({ baseUrl }: ImageRequest, versionPath: string): string {
  const root = resolveOpenAIBaseUrl(baseUrl, versionPath).replace(/\/(openai|compatible-mode\/v1)$/, "");
  return /\/v\d+[a-z]*$/.test(root) ? root : root.replace(/\/api$/, "") + versionPath;
}
