import type { ImagePart, Message, Model } from "../../../runtime/models/types.ts";
import { canonicalImage, replacePictures } from "../../../runtime/sessions/viewablePictures.ts";

/** On its vendor's own servers, this model only reads PNG files reliably. */
const PNG_ONLY_MODEL = "glm-5.3-flash";
const PNG_ONLY_HOSTS = ["open.bigmodel.cn", "api.z.ai"];
const TRANSCODABLE_MEDIA_TYPES = ["image/jpeg", "image/webp", "image/gif"];

/** The converted pictures. They are kept, because each request contains all pictures of the earlier ones again. */
const pngCopies = new WeakMap<ImagePart, Promise<ImagePart>>();

/**
 * Converts the pictures in messages into a format that the model accepts. They may come from a time when the
 * conversation used another model.
 */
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

/** Converts images into a format that a model accepts. */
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
  // Loaded only here, because this library is large and few runs need it.
  const { default: sharp } = await import("sharp");
  // Turn the picture upright, because the note in a photo that says which side is up is lost in a PNG file.
  return sharp(image).autoOrient().png().toBuffer();
}
