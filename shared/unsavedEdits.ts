/** The folder in the data folder with a record for each file that the user has changed in the window and not saved. */
export const UNSAVED_EDITS_FOLDER = "unsaved-edits";

export interface UnsavedEdits {
  /** The path of the user's file. */
  path: string;
  /** The file as a save would have left it, in base64. */
  content: string;
}
