import { extensionOf } from "../../../shared/fileNames.ts";
import { extensionForMime, mediaKindOf, mimeTypeOf } from "../../../shared/fileTypes.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { readConversationImage, resolveFileSource } from "../../conversations/outputs/outputSnapshots.ts";
import { fromBase64 } from "../../shell/base64.ts";
import { readFile } from "../../shell/desktopBridge/fileSystem.ts";
import { fetchUrlBytes } from "../../shell/desktopBridge/outsideFetch.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import type { FileScope } from "../chatScope.ts";

/** Hosts that serve the pictures of WeChat articles, and only to WeChat's own pages. */
const ANTI_HOTLINK_IMAGE_HOSTS = new Set(["mmbiz.qpic.cn", "mmbiz.qlogo.cn"]);

export function isWebImage(source: string): boolean {
  return /^https?:\/\//i.test(source);
}

export function isDataImage(source: string): boolean {
  return /^data:image\//i.test(source);
}

/** Whether the image has to come through the host, because its server refuses the page. */
export function shouldProxyRemoteImage(source: string): boolean {
  return isWebImage(source) && ANTI_HOTLINK_IMAGE_HOSTS.has(URL.parse(source)?.hostname ?? "");
}

/** The path that a message means; markdown has encoded it like an address. */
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

/** Any picture on this computer. Not on a network path: Windows would send the user's login to that server. */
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

/** For the file that the image is saved as: by its type, else by its address. */
export function inferImageExtension(source: string, mimeType: string): string {
  const written = source.replace(/[?#].*/s, "");
  const known = mimeType.startsWith("image/") && extensionForMime(mimeType.split(";")[0] ?? "");
  return known || (mediaKindOf(written) === "image" ? extensionOf(written) : "png");
}
