/*
 * Chooses how a file is shown and keeps that view in step with the file. `PreviewPanel` sends
 * picture addresses straight to the image viewer and everything else through `FilePreview`, which
 * can begin again, to `FollowedFile`, which follows the file by way of `usePreviewedFile`.
 * `Viewer` then turns the state of the preview into a loading sign, a notice or the viewer for the
 * type. React keys decide what survives: a new path or attempt discards the state below it.
 */
import { FileVideoCamera, FileWarning, Hourglass } from "lucide-react";
import { type ReactNode, useState } from "react";
import { baseName } from "../../../shared/fileNames.ts";
import type { ViewLoader } from "../../shell/features/Feature.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { Button } from "../../shell/ui/Button.tsx";
import type { DocumentViewerProps } from "../viewers/DocumentViewer.ts";
import { ImagePreview } from "../viewers/ImagePreview.tsx";
import { MediaPreview } from "../viewers/MediaPreview.tsx";
import { ViewerLoading } from "../viewers/ViewerLoading.tsx";
import { ViewerNotice } from "../viewers/ViewerNotice.tsx";
import "../viewers/viewers.css";
import { CopyNotice } from "./CopyNotice.tsx";
import { megabytesOf } from "./megabytesOf.ts";
import { NoticeLine } from "./NoticeLine.tsx";
import { PreviewHeader } from "./PreviewHeader.tsx";
import { buildPreviewUrl } from "./previewUrl.ts";
import { isPictureAddress, type RendererType } from "./rendererType.ts";
import { TextPreview } from "./TextPreview.tsx";
import { OpenedFile, wasLeftUnfinished } from "./unfinishedOpening.ts";
import { dropUnsavedWork, useHasUnsavedWork } from "./unsavedWork.ts";
import { type PreviewedFile, usePreviewedFile } from "./usePreviewedFile.ts";

export interface PreviewPanelProps {
  /** A file, or a picture as a "data:image/" address. */
  previewFilePath: string;
  /** If the file lies in this folder, the path in the header begins here. */
  workspaceRoot: string | null;
  /** Called when the user clicks on a folder of the path in the header. */
  onOpenFolder: (directoryPath: string) => void;
  /** Buttons at the right edge of the header, after the panel's own. */
  headerTools?: ReactNode;
}

/** One file with its header, in the viewer for its type. When the file changes on disk, it is shown anew. */
export default function PreviewPanel({ previewFilePath, ...header }: PreviewPanelProps) {
  const { t } = useI18n();
  // State and not a plain ref: when the header's element is mounted, the panel renders again and
  // hands it to the viewer. Until then it is null.
  const [actions, setActions] = useState<HTMLElement | null>(null);
  // An address already contains the picture, so it has no file name for the label and is not
  // followed on disk.
  const isPicture = isPictureAddress(previewFilePath);
  return (
    <section
      aria-label={isPicture ? t.shellExtras.panel.imagePreview : baseName(previewFilePath)}
      className="flex min-h-0 min-w-0 flex-1 flex-col"
    >
      <PreviewHeader filePath={previewFilePath} actions={setActions} {...header} />
      {isPicture ? (
        <ImagePreview key={previewFilePath} url={previewFilePath} />
      ) : (
        <FilePreview
          key={previewFilePath}
          filePath={previewFilePath}
          workspaceRoot={header.workspaceRoot}
          headerActions={actions}
        />
      )}
    </section>
  );
}

/**
 * `headerActions` is the header's element for the viewer's buttons, null as long as it is not
 * mounted.
 */
interface FilePreviewProps {
  filePath: string;
  workspaceRoot: string | null;
  headerActions: HTMLElement | null;
}

/**
 * `attempt` is the key of `FollowedFile`. Raising it mounts that component anew, so its hooks
 * start from their first state and the file is read again.
 */
function FilePreview(properties: FilePreviewProps) {
  const [attempt, setAttempt] = useState(0);
  const startAnew = () => {
    // The unsaved work is kept outside the component and would outlive the new mount, so it has to
    // be dropped explicitly.
    dropUnsavedWork(properties.filePath);
    setAttempt(attempt + 1);
  };
  // `OpenedFile` stands outside the key, so a new attempt does not mount it again.
  return (
    <OpenedFile value={properties.filePath}>
      <FollowedFile key={attempt} {...properties} onStartAnew={startAnew} />
    </OpenedFile>
  );
}

interface FollowedFileProps extends FilePreviewProps {
  /** Gives up what the user has changed, and shows the file as it is now. */
  onStartAnew: () => void;
}

/**
 * An outdated file is not replaced here by itself: a line offers to reload it. With unsaved work
 * the wording says that reloading discards it; the action is the same in both cases. The notice
 * about a copy waits until the preview is shown, because only then is the type known.
 */
function FollowedFile(properties: FollowedFileProps) {
  const { filePath, onStartAnew } = properties;
  const { notices } = useTexts(panelTexts);
  const file = usePreviewedFile(filePath, properties.workspaceRoot);
  const hasUnsavedWork = useHasUnsavedWork(filePath);
  return (
    <>
      {file.isOutdated && (
        <NoticeLine
          actionLabel={hasUnsavedWork ? notices.reloadAndDiscard : notices.reload}
          onAction={onStartAnew}
        >
          {hasUnsavedWork ? notices.changedWhileEditing : notices.changed}
        </NoticeLine>
      )}
      {file.preview?.state === "shown" && <CopyNotice filePath={filePath} type={file.preview.type} />}
      <div className="relative flex min-h-0 flex-1 flex-col">
        <Viewer {...properties} file={file} />
      </div>
    </>
  );
}

/**
 * Each viewer is imported only when its type is first shown. A type without an entry, and without
 * a branch of its own in `Viewer`, ends at the notice for unsupported files.
 */
const documentViewers: Partial<Record<RendererType, ViewLoader<DocumentViewerProps>>> = {
  pdf: () => import("../viewers/PdfPreview.tsx"),
  docx: () => import("../viewers/DocxPreview.tsx"),
  pptx: () => import("../viewers/PptxPreview.tsx"),
  xlsx: () => import("../spreadsheet/XlsxPreview.tsx"),
};

/**
 * The order of the cases matters: `version` is read only after the loading and failed states have
 * returned, and `type` and `text` only after a held back file has.
 */
function Viewer({
  filePath,
  workspaceRoot,
  headerActions,
  onStartAnew,
  file,
}: FollowedFileProps & { file: PreviewedFile }) {
  const { notices } = useTexts(panelTexts);
  const { format } = useI18n();
  const { preview, revision } = file;
  if (!preview) return <ViewerLoading />;
  if (preview.state === "failed") {
    // Without `filePath` the notice has no buttons that open the file, which may be gone.
    return <ViewerNotice icon={FileWarning} filePath={undefined} title={preview.reason} />;
  }
  const { version } = preview;
  // The file is not opened until the user asks for it with `showAnyway`. The title tells him why:
  // an earlier opening was left unfinished, or else the size, in megabytes.
  if (preview.state === "heldBack") {
    return (
      <ViewerNotice
        icon={Hourglass}
        filePath={filePath}
        title={
          wasLeftUnfinished(filePath)
            ? notices.unfinished
            : format(notices.heldBack, { size: megabytesOf(version.size) })
        }
        action={
          <Button size="sm" onClick={file.showAnyway}>
            {notices.open}
          </Button>
        }
      />
    );
  }
  const { type, text } = preview;
  // `text` is an object, so an empty text file passes this test too. It must come before the
  // viewers below, which read the file by its address or path.
  if (text) {
    return (
      <TextPreview
        {...{ filePath, workspaceRoot, type, text, version, headerActions }}
        onSaved={(saved) => file.noteSaved(saved.version, saved.content)}
        onDiscard={onStartAnew}
      />
    );
  }
  const url = buildPreviewUrl(filePath, version);
  // The address serves as key, so a changed address mounts a new viewer in place of the old one.
  if (type === "image") return <ImagePreview key={url} url={url} filePath={filePath} />;
  if (type === "video" || type === "audio") {
    return <MediaPreview key={url} type={type} url={url} filePath={filePath} />;
  }
  const load = documentViewers[type];
  if (load) {
    const props = { filePath, version, headerActions, onSaved: file.noteSaved };
    // A new `revision` builds the viewer again. A new `version` alone only changes its props.
    return <FeatureView key={revision} load={load} props={props} />;
  }
  return <ViewerNotice icon={FileVideoCamera} filePath={filePath} title={notices.unsupported} />;
}
