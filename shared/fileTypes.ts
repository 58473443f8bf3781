import { extensionOf } from "./fileNames.ts";

export type FileKind =
  | "text"
  | "code"
  | "web"
  | "data"
  | "config"
  | "image"
  | "video"
  | "audio"
  | "spreadsheet"
  | "presentation"
  | "word"
  | "pdf"
  | "archive"
  | "database"
  | "security"
  | "package"
  | "font";

const OFFICE = "application/vnd.openxmlformats-officedocument";

/**
 * What the program knows of a file by its extension. A picture, film or sound without a registered name here is one that
 * no browser shows. Whatever may be opened, read or sent because of its type is listed where that is decided.
 */
const FILE_TYPES: [kind: FileKind, mimeType: string | undefined, extensions: string][] = [
  ["image", "image/png", "png"],
  ["image", "image/jpeg", "jpg jpeg"],
  ["image", "image/gif", "gif"],
  ["image", "image/webp", "webp"],
  ["image", "image/svg+xml", "svg"],
  ["image", "image/bmp", "bmp"],
  ["image", "image/x-icon", "ico"],
  ["image", "image/avif", "avif"],
  ["image", undefined, "tif tiff heic heif raw psd ai"],
  ["video", "video/mp4", "mp4 m4v"],
  ["video", "video/quicktime", "mov"],
  ["video", "video/webm", "webm"],
  ["video", "video/ogg", "ogv"],
  ["video", undefined, "mkv avi wmv flv mpeg mpg"],
  ["audio", "audio/mpeg", "mp3"],
  ["audio", "audio/wav", "wav"],
  ["audio", "audio/mp4", "m4a"],
  ["audio", "audio/aac", "aac"],
  ["audio", "audio/ogg", "ogg oga opus"],
  ["audio", "audio/flac", "flac"],
  ["audio", undefined, "wma"],
  ["pdf", "application/pdf", "pdf"],
  ["word", `${OFFICE}.wordprocessingml.document`, "docx"],
  ["word", undefined, "doc docm odt pages epub mobi"],
  ["spreadsheet", `${OFFICE}.spreadsheetml.sheet`, "xlsx"],
  ["spreadsheet", "text/csv", "csv"],
  ["spreadsheet", undefined, "xls xlsm xlsb tsv ods numbers"],
  ["presentation", `${OFFICE}.presentationml.presentation`, "pptx"],
  ["presentation", undefined, "ppt pptm odp key"],
  ["text", "text/markdown", "md markdown"],
  ["text", "text/plain", "txt"],
  ["text", undefined, "mdx log rst adoc tex rtf"],
  ["web", "text/html", "html htm"],
  ["web", "application/xhtml+xml", "xhtml"],
  ["web", "text/css", "css"],
  ["web", undefined, "scss sass less"],
  ["code", "text/javascript", "js mjs"],
  ["code", "application/wasm", "wasm"],
  [
    "code",
    undefined,
    "ts tsx jsx cjs vue svelte py pyw rs go java kt kts c cc cpp cxx h hpp hxx cs swift dart php rb scala lua r sh bash " +
      "zsh fish ps1 bat cmd sql graphql gql",
  ],
  ["data", "application/json", "json map"],
  ["data", "application/manifest+json", "webmanifest"],
  ["data", undefined, "jsonc geojson ipynb"],
  ["config", "application/xml", "xml"],
  ["config", undefined, "yaml yml toml ini cfg conf properties lock env"],
  ["archive", undefined, "zip 7z rar tar gz tgz bz2 xz cab iso dmg"],
  ["database", undefined, "db sqlite sqlite3 mdb accdb parquet avro"],
  ["security", undefined, "pem crt cer pfx p12 pub"],
  ["package", undefined, "apk exe msi appx deb rpm jar war whl"],
  ["font", "font/woff", "woff"],
  ["font", "font/woff2", "woff2"],
  ["font", "font/ttf", "ttf"],
  ["font", "font/otf", "otf"],
  ["text", "text/vtt", "vtt"],
];

const byExtension = new Map(
  FILE_TYPES.flatMap(([kind, mimeType, extensions]) =>
    extensions.split(" ").map((extension) => [extension, { kind, mimeType }] as const),
  ),
);

export const fileKindOf = (path: string) => byExtension.get(extensionOf(path))?.kind;

/** Its registered name. */
export const mimeTypeOf = (path: string) => byExtension.get(extensionOf(path))?.mimeType;

/** For an answer over HTTP. */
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
  return FILE_TYPES.find(([, name]) => name === mimeType)?.[2].split(" ")[0];
}

/** The only pictures that models take, and that the chat therefore keeps as pictures. */
const MODEL_PICTURES = ["image/png", "image/jpeg", "image/gif", "image/webp"] as const;
type ModelPicture = (typeof MODEL_PICTURES)[number];

export function isModelPicture(mimeType: string | undefined): mimeType is ModelPicture {
  return MODEL_PICTURES.some((type) => type === mimeType);
}

/** By its name. */
export function modelPictureType(path: string): ModelPicture | undefined {
  const type = mimeTypeOf(path);
  return isModelPicture(type) ? type : undefined;
}

/** For a picture that is to be stored as one. */
export function modelPictureExtension(mimeType: string): string | undefined {
  return isModelPicture(mimeType) ? extensionForMime(mimeType) : undefined;
}
