/*
 * Builds the requests that ask OpenAI-style services for a picture, and reads the texts in their
 * answers. Each request function turns the same `ImageRequest` into a URL and a body for one
 * interface, then passes both to `http.post` with a `hasFailed` test that finds errors reported
 * inside an answer. The other functions take answers that have already arrived and pick out
 * revised prompts, or explain why no picture came. No state is kept between calls, so the order in
 * which the interfaces are tried is up to the caller.
 */
import { resolveOpenAIBaseUrl } from "../../../runtime/models/catalogue/builtinProviders.ts";
import { recordOf, recordsIn, textOf } from "../../../shared/looseValues.ts";
import type { ImageHttp, Json } from "./ImageHttp.ts";
import { dataUrlOf, type ImageRequest } from "./ImageRequest.ts";
import { extensionFor } from "./pictureFiles.ts";

const OFFICIAL_ROOT = "https://api.openai.com/v1";
const LONGEST_QUOTE = 300;

/**
 * Maps requested sizes to sizes sent to the image tool and the edit interface. Sizes that are
 * already accepted map to themselves, so that the square fallback in `openAIImageSize` does not
 * replace them.
 */
const HOSTED_SIZES = new Map([
  ["1024x1792", "1024x1536"],
  ["1792x1024", "1536x1024"],
  ["1024x1536", "1024x1536"],
  ["1536x1024", "1536x1024"],
]);

const hasError = ({ error }: Json) => Boolean(error);

export function openAIEndpoint({ baseUrl }: ImageRequest, path: string): string {
  return (baseUrl ? resolveOpenAIBaseUrl(baseUrl) : OFFICIAL_ROOT) + path;
}

/**
 * Asks the Responses API for a picture. `withTool` chooses the hosted image tool; without it, the model is asked to
 * answer with a picture.
 */
export function requestResponse(http: ImageHttp, request: ImageRequest, withTool: boolean): Promise<Json> {
  const { model, prompt, referenceImages, size, quality } = request;
  const content = [
    { type: "input_text", text: prompt },
    ...referenceImages.map((image) => ({ type: "input_image", image_url: dataUrlOf(image) })),
  ];
  const type = "image_generation";
  // Reference images make this a change to existing pictures, so the tool is told to edit. Without
  // any, it draws a new one.
  const action = referenceImages.length > 0 ? "edit" : "generate";
  // `tool_choice` names the tool, so that the model must call it and cannot answer with text
  // alone.
  const wanted = withTool
    ? { tools: [{ type, size: openAIImageSize(size), quality, action }], tool_choice: { type } }
    : { output: ["text", "image"] };
  return http.post(request, {
    label: "OpenAI 图片生成接口",
    url: openAIEndpoint(request, "/responses"),
    body: { model, input: [{ role: "user", content }], ...wanted, store: false },
    // A response can arrive as a normal answer and still say in its body that the generation
    // failed, so the status counts as well as the error.
    hasFailed: (answer) => answer.status === "failed" || hasError(answer),
  });
}

export function requestChatCompletion(http: ImageHttp, request: ImageRequest): Promise<Json> {
  const { model, prompt, referenceImages, size } = request;
  const pictures = referenceImages.map((image) => ({
    type: "image_url",
    image_url: { url: dataUrlOf(image) },
  }));
  // Without reference images the content stays a plain string. The list form is used only when
  // there are pictures to put beside the text.
  const content = pictures.length > 0 ? [{ type: "text", text: prompt }, ...pictures] : prompt;
  return http.post(request, {
    label: "图片模型",
    url: openAIEndpoint(request, "/chat/completions"),
    body: { model, messages: [{ role: "user", content }], modalities: ["text", "image"], size },
    hasFailed: hasError,
  });
}

/**
 * Asks the Images API, after the other interfaces have given no picture. Without `imageModel`, the provider uses its
 * default model.
 */
export function requestImagesApi(http: ImageHttp, request: ImageRequest, imageModel?: string): Promise<Json> {
  const { prompt, count, referenceImages, size, quality } = request;
  // Reference images are uploaded as files in a form, whereas a plain generation is sent as an
  // object with the size unchanged.
  if (referenceImages.length > 0) {
    return http.post(request, {
      label: "图片编辑接口",
      url: openAIEndpoint(request, "/images/edits"),
      body: editsForm({ ...request, size: openAIImageSize(size) }),
      hasFailed: hasError,
    });
  }
  return http.post(request, {
    label: "图片生成接口",
    url: openAIEndpoint(request, "/images/generations"),
    body: { prompt, n: count, size, quality, model: imageModel },
    hasFailed: hasError,
  });
}

export function editsForm({ model, prompt, count, size, quality, referenceImages }: ImageRequest): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries({ model, prompt, n: String(count), size, quality })) {
    // `FormData` turns values into text, so an unset size would otherwise be sent as the word
    // "undefined".
    if (value !== undefined) form.append(name, value);
  }
  // One picture goes under the plain field name. Several share the name with brackets, which marks
  // the field as a list.
  const member = referenceImages.length === 1 ? "image" : "image[]";
  for (const [index, { data, mimeType }] of referenceImages.entries()) {
    const file = new Blob([Buffer.from(data, "base64")], { type: mimeType });
    form.append(member, file, `reference-${index + 1}.${extensionFor(mimeType)}`);
  }
  return form;
}

function openAIImageSize(size: string | undefined): string | undefined {
  // A missing size stays missing, so the service decides. Otherwise "1792x1024" becomes
  // "1536x1024", and a size that is not in the map, such as "512x512", becomes "1024x1024".
  return size && (HOSTED_SIZES.get(size) ?? "1024x1024");
}

export function revisedPromptsIn({ output }: Json): string[] {
  return recordsIn(output)
    .filter(({ type, revised_prompt }) => type === "image_generation_call" && textOf(revised_prompt))
    .map(({ revised_prompt }) => `OpenAI 优化后的提示词：${revised_prompt}`);
}

/** An error message with what the service has said in place of a picture: often that it refuses to draw this one. */
export function describeMissingOpenAIImage(model: string, answers: readonly Json[]): string {
  const items = answers.flatMap(({ output }) => recordsIn(output));
  // Names each type once. An item without a type counts as "unknown", and answers without items
  // give "empty".
  const types = [...new Set(items.map(({ type }) => textOf(type) || "unknown"))].join(", ") || "empty";
  // Answers from different interfaces keep their text in different places, so all of these are
  // searched and whatever is not text is dropped.
  const said = answers
    .flatMap(({ output_text, output, choices }) => [
      output_text,
      ...recordsIn(output).flatMap(({ content }) => recordsIn(content).map(({ text }) => text)),
      ...recordsIn(choices).map(({ message }) => recordOf(message).content),
    ])
    .filter(textOf)
    .join(" ");
  // The cut counts UTF-16 units and may split an emoji in two. `toWellFormed` replaces the half
  // that is left, so the message stays valid text.
  const quote = said && `；代理文本：${said.slice(0, LONGEST_QUOTE).toWellFormed()}`;
  return `Responses 服务未返回可识别的图片（model=${model}，output types=${types}）${quote}`;
}
