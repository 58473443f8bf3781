import type { ImagePart } from "../../../runtime/models/types.ts";

/** This model's own servers read PNG files reliably, other formats not. */
const PNG_ONLY_MODEL = "glm-5.3-flash";
const PNG_ONLY_HOSTS = ["open.bigmodel.cn", "api.z.ai"];
const TRANSCODABLE_MEDIA_TYPES = ["image/jpeg", "image/webp", "image/gif"];

/** Brings images into a form that a run's model takes. */
export class VisionInputCompatibility {
  readonly #needsPng: boolean;

  constructor(provider: { baseUrl: string }, modelId: string) {
    this.#needsPng =
      modelId.trim().toLowerCase() === PNG_ONLY_MODEL &&
      PNG_ONLY_HOSTS.includes(URL.parse(provider.baseUrl)?.hostname ?? "");
  }

  async normalize(image: ImagePart): Promise<ImagePart> {
    const canonical = canonicalImage(image);
    if (!this.#needsPng || !TRANSCODABLE_MEDIA_TYPES.includes(canonical.mimeType)) return canonical;
    try {
      const png = await toPng(Buffer.from(canonical.data, "base64"));
      return { type: "image", data: png.toString("base64"), mimeType: "image/png" };
    } catch {
      return canonical;
    }
  }
}

/** Bare Base64 under the type's registered name; some sources give a whole data URL, or "image/jpg". */
function canonicalImage({ data, mimeType }: ImagePart): ImagePart {
  const [, type = mimeType, bytes = data] = /^data:([^;,]+);base64,(.*)$/s.exec(data) ?? [];
  const name = type.trim().toLowerCase();
  return { type: "image", data: bytes, mimeType: name === "image/jpg" ? "image/jpeg" : name };
}

async function toPng(image: Buffer): Promise<Buffer> {
  // Few runs need it, and it is large.
  const { default: sharp } = await import("sharp");
  // A PNG file has no mark that says which side is up.
  return sharp(image).autoOrient().png().toBuffer();
}
