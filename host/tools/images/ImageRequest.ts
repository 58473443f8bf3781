import type { ImagePart } from "../../../runtime/models/types.ts";

/** One call for pictures, as every way to an image model takes it. */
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

/** A picture in a service's answer: its bytes in Base64, or a link. What type it claims to have is not believed. */
export type ImageSource = { data: string } | { url: string };

export interface FoundImages {
  sources: ImageSource[];
  /** For the model that asked, one line each. */
  notes: string[];
}

export function dataUrlOf({ mimeType, data }: ImagePart): string {
  return `data:${mimeType};base64,${data}`;
}
