import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import sharp from "sharp";
import { z } from "zod";

export const IMAGE_KEY = "sk-pictures";

export function picture(format: "png" | "jpeg" | "tiff", shade = 0): Promise<Buffer> {
  const background = { r: shade % 256, g: 120, b: 200 };
  return sharp({ create: { width: 64, height: 48, channels: 3, background } })
    .toFormat(format)
    .toBuffer();
}

const { strictObject: record, literal, string, array } = z;
const dataUrl = string().regex(/^data:image\/(png|jpeg);base64,[\w+/=]+$/);
const count = z.int().min(1).max(10);
const size = string()
  .regex(/^\d+x\d+$/)
  .optional();
const quality = z.enum(["low", "medium", "high", "auto"]).optional();
const asked = { model: string(), prompt: string().min(1) };
const said = <Content extends z.ZodType>(content: Content) =>
  z.tuple([record({ role: literal("user"), content })]);
const file = z.file().mime(["image/png", "image/jpeg"]);

interface Endpoint {
  body: z.ZodType;
  /** `draw` makes a new picture in Base64, and `link` one to be fetched. */
  answer(draw: () => string, link: () => string, wanted: number): object;
}

const times = <Item>(wanted: number, make: () => Item) => Array.from({ length: wanted }, make);
const inline: Endpoint["answer"] = (draw, _link, wanted) => ({
  data: times(wanted, () => ({ b64_json: draw() })),
});

const endpoints: Record<string, Endpoint> = {
  "/v1/responses": {
    body: record({
      model: string(),
      input: said(
        z.tuple(
          [record({ type: literal("input_text"), text: string() })],
          record({ type: literal("input_image"), image_url: dataUrl }),
        ),
      ),
      tools: z
        .tuple([
          record({
            type: literal("image_generation"),
            action: z.enum(["edit", "generate"]),
            size: z.enum(["1024x1024", "1024x1536", "1536x1024"]).optional(),
            quality,
          }),
        ])
        .optional(),
      tool_choice: record({ type: literal("image_generation") }).optional(),
      output: z.tuple([literal("text"), literal("image")]).optional(),
      store: literal(false),
    }),
    answer: (draw) => ({
      output: [{ type: "image_generation_call", result: draw(), revised_prompt: "柚木" }],
    }),
  },
  "/v1/chat/completions": {
    body: record({
      model: string(),
      messages: said(
        string().or(
          z.tuple(
            [record({ type: literal("text"), text: string() })],
            record({ type: literal("image_url"), image_url: record({ url: dataUrl }) }),
          ),
        ),
      ),
      modalities: z.tuple([literal("text"), literal("image")]),
      size,
    }),
    answer: (draw) => ({
      choices: [{ message: { images: [{ image_url: { url: `data:image/png;base64,${draw()}` } }] } }],
    }),
  },
  "/v1/images/generations": {
    body: record({ ...asked, model: string().optional(), n: count, size, quality }),
    answer: inline,
  },
  "/v1/images/edits": {
    body: record({
      ...asked,
      n: z.coerce.number().pipe(count),
      size,
      quality,
      image: file.optional(),
      "image[]": array(file).min(2).optional(),
    }),
    answer: inline,
  },
  "/v1beta/models/gemini-3-pro-image:generateContent": {
    body: record({
      contents: z.tuple([
        record({
          role: literal("user"),
          parts: array(
            record({ text: string() }).or(
              record({ inline_data: record({ mime_type: string(), data: z.base64() }) }),
            ),
          ),
        }),
      ]),
      generationConfig: record({
        responseModalities: z.tuple([literal("IMAGE")]),
        candidateCount: count,
        imageConfig: record({ aspectRatio: string() }).optional(),
      }),
    }),
    answer: (draw, _link, wanted) => ({
      candidates: times(wanted, () => ({
        content: { parts: [{ text: "Here" }, { inlineData: { data: draw() } }] },
      })),
    }),
  },
  "/api/v1/services/aigc/multimodal-generation/generation": {
    body: record({
      model: string(),
      input: record({ messages: said(array(record({ text: string() }).or(record({ image: dataUrl })))) }),
      parameters: record({
        n: count,
        watermark: literal(false),
        size: string()
          .regex(/^\d+\*\d+$/)
          .optional(),
      }),
    }),
    answer: (_draw, link, wanted) => ({
      output: { choices: [{ message: { content: times(wanted, () => ({ image: link() })) } }] },
    }),
  },
  "/api/v3/images/generations": {
    body: record({ ...asked, watermark: literal(false), size, image: array(dataUrl).min(1).optional() }),
    answer: (_draw, link) => ({ data: [{ url: link() }] }),
  },
  "/api/v1/images": {
    body: record({
      ...asked,
      n: count,
      size,
      quality,
      input_references: array(record({ image_url: record({ url: dataUrl }) }))
        .min(1)
        .optional(),
    }),
    answer: inline,
  },
};

/** A JSON answer with status 200, or a function that answers in any way it likes. */
type Played = object | ((response: ServerResponse) => void);

export interface ImageServiceRequest {
  path: string;
  wanted: number;
  references: number;
}

/** Every image API on one address of 127.0.0.1. It answers 400 to a wrong path, key or body, and lists why. */
export class ImageService {
  readonly requests: ImageServiceRequest[] = [];
  readonly refusals: string[] = [];
  /** For the next requests, downloads included, in place of pictures. */
  readonly played: Played[] = [];
  readonly #server: Server;
  readonly #pictures: Buffer[];
  #drawn = 0;

  private constructor(server: Server, pictures: Buffer[]) {
    this.#server = server;
    this.#pictures = pictures;
    server.on("request", (request, response) => void this.#serve(request, response));
  }

  static async start(): Promise<ImageService> {
    const server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    return new ImageService(
      server,
      await Promise.all([0, 60, 120, 180, 240].map((shade) => picture("png", shade))),
    );
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  stop(): void {
    this.#server.close().closeAllConnections();
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    let answer: Played;
    try {
      answer = request.method === "GET" ? this.#download(request) : await this.#generate(request);
    } catch (error) {
      this.refusals.push(`${request.url}: ${error}`);
      response.writeHead(400).end(JSON.stringify({ error: { message: String(error) } }));
      return;
    }
    answer = this.played.shift() ?? answer;
    if (typeof answer === "function") answer(response);
    else response.end(JSON.stringify(answer));
  }

  #draw(): Buffer {
    return this.#pictures[this.#drawn++ % this.#pictures.length] as Buffer;
  }

  #download({ headers }: IncomingMessage): Played {
    if (headers.authorization) throw new Error("The key has gone to a link");
    // Object stores often know nothing better.
    return (response) =>
      response.writeHead(200, { "content-type": "application/octet-stream" }).end(this.#draw());
  }

  async #generate(request: IncomingMessage): Promise<object> {
    const { url: path = "", headers } = request;
    const endpoint = endpoints[path];
    if (!endpoint) throw new Error("No such path");
    const hasKey = path.startsWith("/v1beta")
      ? headers["x-goog-api-key"] === IMAGE_KEY && !headers.authorization
      : headers.authorization === `Bearer ${IMAGE_KEY}`;
    if (!hasKey) throw new Error("Wrong key");
    const body = endpoint.body.parse(await bodyOf(request));
    const text = JSON.stringify(body, (_, value) => (value instanceof File ? "data:image/" : value));
    const wanted = Number(/"(?:n|candidateCount)":(\d+)/.exec(text)?.[1] ?? 1);
    this.requests.push({ path, wanted, references: text.match(/data:image\/|inline_data/g)?.length ?? 0 });
    const link = () => `${this.url}/files/${this.#drawn++}`;
    return endpoint.answer(() => this.#draw().toString("base64"), link, wanted);
  }
}

async function bodyOf(request: IncomingMessage): Promise<unknown> {
  const type = request.headers["content-type"] ?? "";
  const body = new Response(await buffer(request), { headers: { "content-type": type } });
  if (type === "application/json") return body.json();
  const form = await body.formData();
  return Object.fromEntries(
    [...form.keys()].map((name) => [name, name.endsWith("[]") ? form.getAll(name) : form.get(name)]),
  );
}
