import { extensionOf } from "./fileNames.ts";

export type MediaKind = "image" | "video" | "audio";

const OFFICE = "application/vnd.openxmlformats-officedocument";

const MIME_TYPES: [mimeType: string, extensions: string][] = [
  ["image/png", "png"],
  ["image/jpeg", "jpg jpeg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
  ["image/svg+xml", "svg"],
  ["image/bmp", "bmp"],
  ["image/x-icon", "ico"],
  ["image/avif", "avif"],
  ["video/mp4", "mp4 m4v"],
  ["video/quicktime", "mov"],
  ["video/webm", "webm"],
  ["video/ogg", "ogv"],
  ["audio/mpeg", "mp3"],
  ["audio/wav", "wav"],
  ["audio/mp4", "m4a"],
  ["audio/aac", "aac"],
  ["audio/ogg", "ogg oga opus"],
  ["audio/flac", "flac"],
  ["application/pdf", "pdf"],
  [`${OFFICE}.wordprocessingml.document`, "docx"],
  [`${OFFICE}.spreadsheetml.sheet`, "xlsx"],
  [`${OFFICE}.presentationml.presentation`, "pptx"],
  ["text/csv", "csv"],
  ["text/markdown", "md markdown"],
  ["text/plain", "txt"],
  ["text/html", "html htm"],
  ["application/xhtml+xml", "xhtml"],
  ["text/css", "css"],
  ["text/javascript", "js mjs"],
  ["application/wasm", "wasm"],
  ["application/json", "json map"],
  ["application/manifest+json", "webmanifest"],
  ["application/xml", "xml"],
  ["font/woff", "woff"],
  ["font/woff2", "woff2"],
  ["font/ttf", "ttf"],
  ["font/otf", "otf"],
  ["text/vtt", "vtt"],
];

/** Pictures, films and sounds that no browser shows. */
const NOT_SHOWN: [kind: MediaKind, extensions: string][] = [
  ["image", "tif tiff heic heif raw psd ai"],
  ["video", "mkv avi wmv flv mpeg mpg"],
  ["audio", "wma"],
];

function byExtension<Value extends string>(rows: [Value, string][]): Map<string, Value> {
  return new Map(rows.flatMap(([value, extensions]) => extensions.split(" ").map((each) => [each, value])));
}

const mimeTypes = byExtension(MIME_TYPES);
const notShown = byExtension(NOT_SHOWN);

export function mediaKindOf(path: string): MediaKind | undefined {
  const [, kind] = /^(image|video|audio)\//.exec(mimeTypeOf(path) ?? "") ?? [];
  return (kind as MediaKind | undefined) ?? notShown.get(extensionOf(path));
}

/** The MIME type that belongs to the file's extension. */
export function mimeTypeOf(path: string): string | undefined {
  return mimeTypes.get(extensionOf(path));
}

/** The `Content-Type` header for sending the file over HTTP. */
export function contentTypeOf(path: string): string {
  const type = mimeTypeOf(path) ?? "application/octet-stream";
  return /^text\/|json$|xml$/.test(type) && type !== "image/svg+xml" ? `${type}; charset=utf-8` : type;
}

/** Whether it is a picture, film or sound that a browser shows. */
export function isShownByBrowser(path: string): boolean {
  return /^(image|video|audio)\//.test(mimeTypeOf(path) ?? "");
}

/** The extension under which a file of a type is stored. */
export function extensionForMime(mimeType: string): string | undefined {
  return MIME_TYPES.find(([name]) => name === mimeType)?.[1].split(" ")[0];
}

/** The only picture formats that models accept. The chat treats any other picture as a plain file. */
const MODEL_PICTURES = ["image/png", "image/jpeg", "image/gif", "image/webp"] as const;
type ModelPicture = (typeof MODEL_PICTURES)[number];

export function isModelPicture(mimeType: string | undefined): mimeType is ModelPicture {
  return MODEL_PICTURES.some((type) => type === mimeType);
}

/** The picture's type, told by the file's extension; `undefined` if models don't accept it. */
export function modelPictureType(path: string): ModelPicture | undefined {
  const type = mimeTypeOf(path);
  return isModelPicture(type) ? type : undefined;
}

/** The extension under which a picture is stored; `undefined` if models don't accept its type. */
export function modelPictureExtension(mimeType: string): string | undefined {
  return isModelPicture(mimeType) ? extensionForMime(mimeType) : undefined;
}
