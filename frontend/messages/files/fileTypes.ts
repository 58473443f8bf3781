import {
  Database,
  File,
  FileArchive,
  FileBraces,
  FileCode,
  FileHeadphone,
  FileImage,
  FileSearch,
  FileSpreadsheet,
  FileText,
  FileType,
  FileVideoCamera,
  type LucideIcon,
  Presentation,
} from "lucide-react";
import { extensionOf } from "../../../shared/fileNames.ts";
import { getI18n } from "../../shell/i18n/language.ts";

interface FileTypeInfo {
  icon: LucideIcon;
  /** The extension in capitals, such as "PDF". */
  label: string;
  category: string;
  /** The colour of the icon's tile; white stands out on it in both themes. */
  tint: string;
}

type FileTypeRow = [extensions: string, icon: LucideIcon, category: string, tint: string];

const FILE_TYPES: FileTypeRow[] = [
  [
    "ts tsx js jsx mjs cjs py rs go java kt swift cpp c h cs php rb sh ps1",
    FileCode,
    "Code",
    "#0284c7", // sky
  ],
  ["json yaml yml toml xml", FileBraces, "Config", "#b7791f"], // amber
  ["html htm css scss less", FileCode, "Web", "#0284c7"],
  ["md mdx txt log rtf", FileText, "Document", "#64748b"], // slate grey
  ["png jpg jpeg gif webp bmp svg", FileImage, "Image", "#7c5ce0"], // violet
  ["mp4 mov avi mkv webm m4v", FileVideoCamera, "Video", "#e11d48"], // rose
  ["mp3 wav m4a aac flac ogg wma", FileHeadphone, "Audio", "#7c5ce0"],
  ["pptx ppt", Presentation, "Presentation", "#dd5b12"], // orange
  ["docx doc", FileType, "Document", "#2f66d8"], // blue
  ["xlsx xls csv tsv", FileSpreadsheet, "Spreadsheet", "#0a8f63"], // emerald
  ["pdf", FileSearch, "Document", "#d33a3a"], // red
  ["zip rar 7z tar gz bz2", FileArchive, "Archive", "#8a5a12"], // dark amber
  ["sql sqlite db", Database, "Database", "#0e8299"], // cyan
];

const byExtension = new Map(
  FILE_TYPES.flatMap(([extensions, ...row]) => extensions.split(" ").map((extension) => [extension, row])),
);

export function getFileTypeInfo(filePath: string): FileTypeInfo {
  const extension = extensionOf(filePath);
  const [icon, category, tint] = byExtension.get(extension) ?? [File, "File", "#70767f"];
  return { icon, label: extension.toUpperCase() || "FILE", category, tint };
}

const IMAGE_EXTENSIONS = new Set(["png", "jpg", "jpeg", "gif", "webp", "bmp"]);

export function isImageFile(filePath: string): boolean {
  return IMAGE_EXTENSIONS.has(extensionOf(filePath));
}

/** For the tooltip of a file: the name of its usual program, or the word for a preview of a PDF. Empty for others. */
export function getOpenWithLabel(filePath: string): string {
  const isPdf = extensionOf(filePath) === "pdf";
  return isPdf ? getI18n().chatExtras.attachments.preview : getProgramName(filePath);
}

/** The program that usually opens such a file; empty when there is no usual one. */
export function getProgramName(filePath: string): string {
  switch (extensionOf(filePath)) {
    case "pptx":
    case "ppt":
      return "PowerPoint";
    case "xlsx":
    case "xls":
    case "csv":
      return "Excel";
    case "docx":
    case "doc":
      return "Word";
    case "html":
    case "htm":
      return getI18n().chatExtras.attachments.browser;
    default:
      return "";
  }
}
