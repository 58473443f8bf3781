import type { FileVersion } from "../preview/fileVersion.ts";

/**
 * What the preview panel gives a viewer that reads its file itself. The panel mounts the viewer anew for each version
 * of the file. The viewer shows `ViewerLoading` while it reads, and `ViewerNotice` if that fails.
 *
 * A viewer in which the user can edit stores his changes with `keepUnsavedWork`, and goes on with them when it is
 * mounted again. It saves through `saveEditedFile`, then drops the unsaved work and calls `onSaved`. If a save fails,
 * it keeps the changes and shows a toast.
 */
export interface DocumentViewerProps {
  filePath: string;
  /** The file as it was on disk when the viewer was mounted: the base of what is edited in it. */
  version: FileVersion;
  /** The element in the panel's header for the viewer's own buttons. Null when the viewer is first drawn. */
  headerActions: HTMLElement | null;
  /** Call this after a save, so that the panel does not take the viewer's own change for a new version and load it. */
  onSaved: (version: FileVersion) => void;
}
