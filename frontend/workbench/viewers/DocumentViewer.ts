import type { FileVersion } from "../preview/fileVersion.ts";

/**
 * What the preview panel gives a viewer that reads its file itself. The panel mounts the viewer anew for each version
 * of the file, so the viewer reads the file only once. It shows `ViewerLoading` while it reads and `ViewerNotice` if
 * that fails, so that the panel is never blank.
 *
 * A viewer in which the user can edit stores his changes with `keepUnsavedWork`, which also marks the tab. When it is
 * mounted for a file that has such changes, it goes on with them. It saves through `saveEditedFile`, then drops the
 * unsaved work and calls `onSaved`. After a failed save the viewer and the changes stay as they are, and a toast tells
 * the user.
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
