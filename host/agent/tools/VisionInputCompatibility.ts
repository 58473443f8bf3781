import type { ImagePart, Message, Model } from "../../../runtime/models/types.ts";
import { canonicalImage, replacePictures } from "../../../runtime/sessions/viewablePictures.ts";

/** This model's own servers read PNG files reliably, other formats not. */
const PNG_ONLY_MODEL = "glm-5.3-flash";
const PNG_ONLY_HOSTS = ["open.bigmodel.cn", "api.z.ai"];
const TRANSCODABLE_MEDIA_TYPES = ["image/jpeg", "image/webp", "image/gif"];

/** Every request brings along the pictures of the earlier ones. */
const pngCopies = new WeakMap<ImagePart, Promise<ImagePart>>();

/** The messages with their pictures in a format that the model takes, whichever model they were first meant for. */
export async function withAcceptedPictures(
  model: Model,
  messages: readonly Message[],
): Promise<readonly Message[]> {
  const compatibility = new VisionInputCompatibility(model, model.id);
  if (!compatibility.needsPng) return messages;
  const accepted = async (image: ImagePart) => {
    const copy = pngCopies.get(image) ?? compatibility.normalize(image);
    pngCopies.set(image, copy);
    return [await copy];
  };
  return Promise.all(messages.map((message) => replacePictures(message, accepted)));
}

/** Brings images into a form that a model takes. */
export class VisionInputCompatibility {
  readonly needsPng: boolean;

  constructor(provider: { baseUrl: string }, modelId: string) {
    this.needsPng =
      modelId.trim().toLowerCase() === PNG_ONLY_MODEL &&
      PNG_ONLY_HOSTS.includes(URL.parse(provider.baseUrl)?.hostname ?? "");
  }

  async normalize(image: ImagePart): Promise<ImagePart> {
    const canonical = canonicalImage(image);
    if (!this.needsPng || !TRANSCODABLE_MEDIA_TYPES.includes(canonical.mimeType)) return canonical;
    try {
      const png = await toPng(Buffer.from(canonical.data, "base64"));
      return { type: "image", data: png.toString("base64"), mimeType: "image/png" };
    } catch {
      return canonical;
    }
  }
}

async function toPng(image: Buffer): Promise<Buffer> {
  // Few runs need it, and it is large.
  const { default: sharp } = await import("sharp");
  // A PNG file has no mark that says which side is up.
  return sharp(image).autoOrient().png().toBuffer();
}
