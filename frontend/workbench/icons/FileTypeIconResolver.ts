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
import { type FileKind, fileKindOf } from "../../../shared/fileTypes.ts";

/** Names a file's kind. */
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

const BY_NAME: [names: string, icon: LucideIcon, tone: FileTone][] = [
  ["readme license licence changelog authors notice", FileText, "document"],
  ["dockerfile makefile rakefile gemfile cmakelists.txt", FileCode, "code"],
  [".env .gitignore .gitattributes .editorconfig .npmrc .prettierrc", FileCog, "config"],
];

const BY_KIND: Partial<Record<FileKind, [icon: LucideIcon, tone: FileTone]>> = {
  code: [FileCode, "code"],
  web: [FileCode, "code"],
  data: [FileBraces, "data"],
  config: [FileCog, "config"],
  text: [FileText, "document"],
  image: [FileImage, "image"],
  video: [FileVideoCamera, "video"],
  audio: [FileHeadphone, "audio"],
  spreadsheet: [FileSpreadsheet, "spreadsheet"],
  presentation: [Presentation, "presentation"],
  pdf: [FileType, "document"],
  word: [FileType, "document"],
  archive: [FileArchive, "archive"],
  database: [Database, "database"],
  security: [FileKey, "security"],
  package: [Package, "package"],
};

/** Line icons for views that show a file by its kind. */
export const FileTypeIconResolver = {
  /** Takes a path, or a picture's "data:image/" address. */
  resolveDescriptor(filePath: string): FileTypeDescriptor {
    if (filePath.startsWith("data:image/")) return { icon: FileImage, tone: "image" };
    const name = baseName(filePath).toLowerCase();
    const [, ...named] = BY_NAME.find(([names]) => names.split(" ").includes(name)) ?? [];
    const kind = fileKindOf(name);
    const [icon = File, tone = "default"] = named.length > 0 ? named : ((kind && BY_KIND[kind]) ?? []);
    return { icon, tone };
  },

  resolve: (filePath: string): LucideIcon => FileTypeIconResolver.resolveDescriptor(filePath).icon,
};
