import {
  Database,
  File,
  FileArchive,
  FileBraces,
  FileCode,
  FileCog,
  FileHeadphone,
  FileImage,
  FileKey,
  FileSpreadsheet,
  FileText,
  FileType,
  FileVideoCamera,
  type LucideIcon,
  Package,
  Presentation,
} from "lucide-react";
import { baseName } from "../../../shared/fileNames.ts";

export type FileTone =
  | "document"
  | "code"
  | "config"
  | "data"
  | "image"
  | "video"
  | "audio"
  | "spreadsheet"
  | "presentation"
  | "archive"
  | "database"
  | "security"
  | "package"
  | "default";

interface FileTypeDescriptor {
  icon: LucideIcon;
  tone: FileTone;
}

type Rule = [names: string, icon: LucideIcon, tone: FileTone];

const NAME_RULES: Rule[] = [
  ["readme license licence changelog authors notice", FileText, "document"],
  ["dockerfile makefile rakefile gemfile cmakelists.txt", FileCode, "code"],
  [".env .gitignore .gitattributes .editorconfig .npmrc .prettierrc", FileCog, "config"],
];

/** The first rule with the extension applies: ".key" is a presentation, though it could also be a secret key. */
const EXTENSION_RULES: Rule[] = [
  [
    "ts tsx js jsx mjs cjs vue svelte py pyw rs go java kt kts c cc cpp cxx h hpp hxx cs swift dart php rb scala " +
      "lua r sh bash zsh fish ps1 bat cmd html htm css scss sass less sql graphql gql wasm",
    FileCode,
    "code",
  ],
  ["json jsonc geojson ipynb", FileBraces, "data"],
  ["yaml yml toml xml ini cfg conf properties lock env", FileCog, "config"],
  ["md mdx txt log rst adoc tex rtf", FileText, "document"],
  ["png jpg jpeg gif svg webp avif ico bmp tif tiff heic heif raw psd ai", FileImage, "image"],
  ["mp4 m4v mov webm ogv mkv avi wmv flv mpeg mpg", FileVideoCamera, "video"],
  ["mp3 wav m4a aac ogg oga opus flac", FileHeadphone, "audio"],
  ["xlsx xls xlsm xlsb csv tsv ods numbers", FileSpreadsheet, "spreadsheet"],
  ["ppt pptx pptm odp key", Presentation, "presentation"],
  ["pdf doc docx docm odt pages epub mobi", FileType, "document"],
  ["zip 7z rar tar gz tgz bz2 xz cab iso dmg", FileArchive, "archive"],
  ["db sqlite sqlite3 mdb accdb parquet avro", Database, "database"],
  ["pem crt cer key pfx p12 pub", FileKey, "security"],
  ["apk exe msi appx deb rpm jar war whl", Package, "package"],
];

function find(rules: readonly Rule[], name: string): FileTypeDescriptor | undefined {
  const [, icon, tone] = rules.find(([names]) => names.split(" ").includes(name)) ?? [];
  return icon && tone && { icon, tone };
}

/** Line icons for views that show a file by its kind. */
export const FileTypeIconResolver = {
  /** Takes a path, or a picture's "data:image/" address. */
  resolveDescriptor(filePath: string): FileTypeDescriptor {
    if (filePath.startsWith("data:image/")) return { icon: FileImage, tone: "image" };
    const name = baseName(filePath).toLowerCase();
    const extension = name.includes(".") ? name.slice(name.lastIndexOf(".") + 1) : "";
    return find(NAME_RULES, name) ?? find(EXTENSION_RULES, extension) ?? { icon: File, tone: "default" };
  },

  resolve: (filePath: string): LucideIcon => FileTypeIconResolver.resolveDescriptor(filePath).icon,
};
