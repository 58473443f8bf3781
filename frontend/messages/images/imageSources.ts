import { extensionOf } from "../../../shared/fileNames.ts";
import { extensionForMime, mediaKindOf, mimeTypeOf } from "../../../shared/fileTypes.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { readConversationImage, resolveFileSource } from "../../conversations/outputs/outputSnapshots.ts";
import { fromBase64 } from "../../shell/base64.ts";
import { readFile } from "../../shell/desktopBridge/fileSystem.ts";
import { fetchUrlBytes } from "../../shell/desktopBridge/outsideFetch.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import type { FileScope } from "../chatScope.ts";

/** The servers of the pictures in WeChat articles. They refuse requests from all pages but WeChat's own. */
const ANTI_HOTLINK_IMAGE_HOSTS = new Set(["mmbiz.qpic.cn", "mmbiz.qlogo.cn"]);

export function isWebImage(source: string): boolean {
  return /^https?:\/\//i.test(source);
}

export function isDataImage(source: string): boolean {
  return /^data:image\//i.test(source);
}

/** Whether the host has to fetch the image, because its server refuses requests from our page. */
export function shouldProxyRemoteImage(source: string): boolean {
  return isWebImage(source) && ANTI_HOTLINK_IMAGE_HOSTS.has(URL.parse(source)?.hostname ?? "");
}

/** The file path of a local image. Markdown has percent-encoded it like a web address. */
export function localPathFromImageSource(source: string): string {
  const path = percentDecoded(source.trim().replace(/^(file|sandbox):(\/\/)?/i, ""));
  return /^\/[a-z]:[\\/]/i.test(path) ? path.slice(1) : path;
}

/** The bytes of an image from the web, from a data address, or from the conversation's files. */
export async function loadImageBlob(
  source: string,
  { conversationId, workspacePath }: FileScope,
): Promise<Blob> {
  if (isWebImage(source)) {
    const { data, contentType } = await fetchUrlBytes(source);
    return new Blob([data], { type: contentType || "image/png" });
  }
  if (isDataImage(source)) return blobOfDataUrl(source);
  const path = localPathFromImageSource(source);
  const image = await readConversationImage(conversationId, path, workspacePath).catch(() => undefined);
  return image?.blob ?? readLocalImage(path, { conversationId, workspacePath });
}

/** Reads any picture on this computer. A network path is refused: Windows would send the user's login to its server. */
async function readLocalImage(path: string, { conversationId, workspacePath }: FileScope): Promise<Blob> {
  const type = mimeTypeOf(path) ?? "image/png";
  if (!conversationId || !type.startsWith("image/")) throw new Error("The image is not there");
  const found = await resolveFileSource(conversationId, path, workspacePath);
  const place = found.status === "available" ? found.path : path.replace(/^~(?=[\\/])/, await homeDir());
  if (!/^(\/(?!\/)|[a-z]:[\\/])/i.test(place)) throw new Error("The image is not on this computer");
  return new Blob([await readFile(place)], { type });
}

function blobOfDataUrl(source: string): Blob {
  const comma = source.indexOf(",");
  const [type, ...parameters] = source.slice("data:".length, comma).split(";");
  const content = source.slice(comma + 1);
  return new Blob([parameters.includes("base64") ? fromBase64(content) : percentDecoded(content)], { type });
}

/** The extension for saving an image: by its type, else from its address. */
export function inferImageExtension(source: string, mimeType: string): string {
  const written = source.replace(/[?#].*/s, "");
  const known = mimeType.startsWith("image/") && extensionForMime(mimeType.split(";")[0] ?? "");
  return known || (mediaKindOf(written) === "image" ? extensionOf(written) : "png");
}
