import { baseName } from "../../../shared/fileNames.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";
import { getI18n } from "../../shell/i18n/language.ts";

/** A folder that the program has made for one chat is named by a date, which tells the user nothing. */
export function folderLabel(path: string): string {
  return isAutoCreatedScratchWorkspace(path) ? getI18n().folder.temporaryFolder : baseName(path);
}
