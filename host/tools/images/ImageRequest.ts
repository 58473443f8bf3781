import type { ImagePart } from "../../../runtime/models/types.ts";

/** A request for pictures. It has the same form for all interfaces of image models. */
export interface ImageRequest {
  apiKey: string;
  baseUrl: string;
  model: string;
  prompt: string;
  count: number;
  size?: string | undefined;
  aspectRatio?: string | undefined;
  imageSize?: string | undefined;
  quality?: string | undefined;
  referenceImages: readonly ImagePart[];
  signal: AbortSignal;
}

/**
 * A picture in a service's answer: its bytes in Base64, or a link. The type that the service names is ignored, because
 * it can be wrong.
 */
export type ImageSource = { data: string } | { url: string };

export interface FoundImages {
  sources: ImageSource[];
  /** Lines of text for the model that has asked for the pictures. */
  notes: string[];
}

export function dataUrlOf({ mimeType, data }: ImagePart): string {
  return `data:${mimeType};base64,${data}`;
}
