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
  /** Nothing until the file has been looked at. */
  preview: Preview | undefined;
  /** Another one each time the file is loaded: a viewer that reads by itself is mounted anew with it. */
  revision: number;
  /** What is on disk is not what is shown, because that would cost the user his work or his time. */
  isOutdated: boolean;
  /** Loads it however large it is, and whatever came of it last time. */
  showAnyway: () => void;
  /** The user's own save is no news. */
  noteSaved: (version: FileVersion, content?: string) => void;
}

/** A file as the panel shows it, kept up with the disk. The path must stay the same: key the view by it. */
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

/** On a drive that does not answer, the file is taken to be as it was. */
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

/** Reports each state in which the file comes to rest. */
function followFile(
  path: string,
  workspaceRoot: string | null,
  onChange: (version: FileVersion | undefined) => unknown,
): () => void {
  const coordinator = new PreviewFileRefreshCoordinator(path, () => presentVersion(path), onChange);
  // An event may have been missed while the window was not looked at.
  const probe = () => coordinator.notify({ overflow: true, paths: [] });
  window.addEventListener("focus", probe);
  // With the root the host needs no watch on the file's own folder, which Windows would then not rename.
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
