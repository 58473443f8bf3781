import type { FileVersion } from "../preview/fileVersion.ts";

/**
 * What the preview panel gives a viewer that reads its file by itself. The panel mounts it anew for each version of
 * the file that is to be shown, so a viewer reads once. It draws its own loading and failure (`ViewerLoading`,
 * `ViewerNotice`), and never ends without one or the other.
 *
 * An editing viewer keeps what the user changes with `keepUnsavedWork`, which also marks the tab, and takes it up
 * again when it is mounted for a file that has some. It saves through `saveEditedFile`; after that it drops the
 * unsaved work and calls `onSaved`. A failed save leaves the viewer and the work as they are and is told in a toast.
 */
export interface DocumentViewerProps {
  filePath: string;
  /** The file as it was on disk when the viewer was mounted: the base of what is edited in it. */
  version: FileVersion;
  /** The place in the panel's header for the viewer's own buttons; it is there from the second drawing on. */
  headerActions: HTMLElement | null;
  /** What the viewer has written itself; the panel then does not load it again. */
  onSaved: (version: FileVersion) => void;
}
