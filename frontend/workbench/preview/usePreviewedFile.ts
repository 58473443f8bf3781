import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { watch } from "../../shell/desktopBridge/fileSystem.ts";
import { isWorkspacePath, parentDirectoryOf, parsePath } from "../../shell/desktopBridge/fsPaths.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { type FileVersion, isSameVersion, presentVersion } from "./fileVersion.ts";
import { restoreWork } from "./keptWork.ts";
import { holdsSame } from "./knownContents.ts";
import { isLarge, loadPreview, type Preview } from "./loadPreview.ts";
import { PreviewFileRefreshCoordinator } from "./PreviewFileRefreshCoordinator.ts";
import { getRendererType, isTextType } from "./rendererType.ts";
import { allowOpening } from "./unfinishedOpening.ts";
import { type UnsavedWork, unsavedWorkOf } from "./unsavedWork.ts";

const log = createLogger("preview");

export interface PreviewedFile {
  /** Nothing until the file has been read for the first time. */
  preview: Preview | undefined;
  /**
   * Changes each time the file is loaded. It is the `key` of viewers that read the file themselves, so that they are
   * mounted anew.
   */
  revision: number;
  /**
   * The file has changed on disk but is not loaded by itself: the user would lose unsaved work, or have to wait for a
   * large file.
   */
  isOutdated: boolean;
  /** Loads the file even if it is large, or if the window once froze or crashed while opening it. */
  showAnyway: () => void;
  /** Call this after the user's own save, so that the new version does not count as a change from outside. */
  noteSaved: (version: FileVersion, content?: string) => void;
}

/**
 * A file as the panel shows it, loaded again when it changes on disk. The path must stay the same, so use it as the
 * `key` of the view.
 */
export function usePreviewedFile(path: string, workspaceRoot: string | null): PreviewedFile {
  const [asked, setAsked] = useState({ revision: 0, allowsLarge: false });
  const [loaded, setLoaded] = useState<{ preview?: Preview; revision: number }>({ revision: 0 });
  const [isOutdated, setOutdated] = useState(false);
  const known = useRef<FileVersion>(undefined);

  useEffect(() => {
    let isCurrent = true;
    Promise.all([loadPreview(path, asked.allowsLarge), restoreWork()]).then(async ([preview]) => {
      const work = unsavedWorkOf(path);
      const version = preview.state === "failed" ? versionBehind(preview, work) : preview.version;
      const isChanged = work !== undefined && !(version && (await holdsSame(path, work.base, version)));
      if (!isCurrent) return;
      known.current = version;
      setOutdated(isChanged);
      // The user may have begun to type while the file was read; then his text stays.
      setLoaded((shown) =>
        isChanged && shown.preview?.state === "shown"
          ? shown
          : { preview: work ? withoutFile(path, preview, work.base) : preview, revision: asked.revision },
      );
    });
    return () => {
      isCurrent = false;
    };
  }, [path, asked]);

  const load = useCallback(
    (change: { allowsLarge?: boolean } = {}) =>
      setAsked(({ revision, allowsLarge }) => ({ revision: revision + 1, allowsLarge, ...change })),
    [],
  );

  useEffect(
    () =>
      followFile(path, workspaceRoot, async (version) => {
        const before = known.current;
        if (isSameVersion(version, before)) return;
        known.current = version;
        if (before && version && (await holdsSame(path, before, version))) return;
        const isNowLarge = isLarge(getRendererType(path), version ?? before);
        if (unsavedWorkOf(path) || isNowLarge) setOutdated(true);
        else load();
      }),
    [path, workspaceRoot, load],
  );

  const actions = useMemo(
    () => ({
      showAnyway() {
        allowOpening(path);
        load({ allowsLarge: true });
      },
      noteSaved(version: FileVersion, content?: string) {
        known.current = version;
        setOutdated(false);
        setLoaded(({ preview, revision }) => ({
          preview: preview && savedAs(preview, version, content),
          revision,
        }));
      },
    }),
    [path, load],
  );

  return { preview: loaded.preview, revision: loaded.revision, isOutdated, ...actions };
}

/** The version of a file that could not be read. If its drive does not answer, the file counts as unchanged. */
function versionBehind(
  { isUnreachable }: Extract<Preview, { state: "failed" }>,
  work: UnsavedWork | undefined,
): FileVersion | undefined {
  return isUnreachable ? work?.base : undefined;
}

/** What the user has not saved is shown even if the file is gone, or cannot be read any more. */
function withoutFile(path: string, preview: Preview, version: FileVersion): Preview {
  if (preview.state === "shown") return preview;
  const type = getRendererType(path);
  const text = isTextType(type) ? { content: "", truncated: false, binary: false } : undefined;
  return { state: "shown", type, version, text };
}

function savedAs(preview: Preview, version: FileVersion, content: string | undefined): Preview {
  if (preview.state !== "shown") return preview;
  const text = preview.text && content !== undefined ? { ...preview.text, content } : preview.text;
  return { ...preview, version, text };
}

/** Calls back each time the file has changed and holds still again. */
function followFile(
  path: string,
  workspaceRoot: string | null,
  onChange: (version: FileVersion | undefined) => unknown,
): () => void {
  const coordinator = new PreviewFileRefreshCoordinator(path, () => presentVersion(path), onChange);
  // The host may have missed a change of the file, so the file is looked at again whenever the user comes back to the
  // window.
  const probe = () => coordinator.notify({ overflow: true, paths: [] });
  window.addEventListener("focus", probe);
  // If the host watches the workspace's root, it needs no watch on the file's own folder. Such a watch would keep
  // Windows from renaming that folder.
  const isInside = workspaceRoot !== null && isWorkspacePath(parsePath(path), parsePath(workspaceRoot));
  const folders = [...(isInside ? [workspaceRoot] : []), parentDirectoryOf(path)];
  const watchings = folders.map((folder) => watch(folder, (event) => coordinator.notify(event)));
  for (const watching of watchings) watching.catch((error) => log.warn("File watch unavailable", error));
  return () => {
    window.removeEventListener("focus", probe);
    coordinator.dispose();
    for (const watching of watchings) watching.then((stop) => stop()).catch(() => {});
  };
}
