import { baseName } from "../../../shared/fileNames.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";
import { getI18n } from "../../shell/i18n/language.ts";

/**
 * The name by which the user is shown a folder. One that the program has made for a single chat is called a temporary
 * folder, as its real name is only a date.
 */
export function folderLabel(path: string): string {
  return isAutoCreatedScratchWorkspace(path) ? getI18n().folder.temporaryFolder : baseName(path);
}
