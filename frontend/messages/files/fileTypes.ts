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
import { type FileKind, fileKindOf, isShownByBrowser } from "../../../shared/fileTypes.ts";
import { getI18n } from "../../shell/i18n/language.ts";

interface FileTypeInfo {
  icon: LucideIcon;
  /** Short, in capitals. */
  label: string;
  category: string;
  /** The colour of the icon's tile; white stands out on it in both themes. */
  tint: string;
}

const LOOKS: Partial<Record<FileKind, [icon: LucideIcon, category: string, tint: string]>> = {
  code: [FileCode, "Code", "#0284c7"], // sky
  data: [FileBraces, "Config", "#b7791f"], // amber
  config: [FileBraces, "Config", "#b7791f"],
  web: [FileCode, "Web", "#0284c7"],
  text: [FileText, "Document", "#64748b"], // slate
  image: [FileImage, "Image", "#7c5ce0"], // violet
  video: [FileVideoCamera, "Video", "#e11d48"], // rose
  audio: [FileHeadphone, "Audio", "#7c5ce0"],
  presentation: [Presentation, "Presentation", "#dd5b12"], // orange
  word: [FileType, "Document", "#2f66d8"], // blue
  spreadsheet: [FileSpreadsheet, "Spreadsheet", "#0a8f63"], // emerald
  pdf: [FileSearch, "Document", "#d33a3a"], // red
  archive: [FileArchive, "Archive", "#8a5a12"], // dark amber
  database: [Database, "Database", "#0e8299"], // cyan
};

export function getFileTypeInfo(filePath: string): FileTypeInfo {
  const kind = fileKindOf(filePath);
  const [icon, category, tint] = (kind && LOOKS[kind]) ?? [File, "File", "#70767f"];
  return { icon, label: extensionOf(filePath).toUpperCase() || "FILE", category, tint };
}

/** SVG is no picture here: the workbench opens documents before pictures, and a drawing is often the result itself. */
export function isImageFile(filePath: string): boolean {
  return isShownByBrowser(filePath) && fileKindOf(filePath) === "image" && extensionOf(filePath) !== "svg";
}

/** What opening such a file usually means; empty when there is no usual program. */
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
