/*
 * Shows the text of a file, either rendered or as source, and lets the user edit it.
 * `useTextEditing` holds the editing state; `draw` picks the view from it and from the type, and
 * `EditButtons` controls it from the header, into which it is drawn by a portal. While the user
 * edits, the source takes the place of the rendered view, and the notices about encoding, failure
 * and size are hidden.
 */
import { Binary, LoaderCircle, Pencil, Save, X } from "lucide-react";
import { type ReactNode, useCallback, useState } from "react";
import { createPortal } from "react-dom";
import { baseName, extensionOf } from "../../../shared/fileNames.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import type { TextEditing } from "../viewers/code/CodeViewerPreview.tsx";
import { HtmlPreview } from "../viewers/HtmlPreview.tsx";
import { MarkdownPreview } from "../viewers/MarkdownPreview.tsx";
import { ViewerNotice } from "../viewers/ViewerNotice.tsx";
import type { FileVersion } from "./fileVersion.ts";
import type { LoadedText } from "./loadPreview.ts";
import { megabytesOf } from "./megabytesOf.ts";
import { NoticeLine } from "./NoticeLine.tsx";
import type { RendererType } from "./rendererType.ts";
import type { SavedText } from "./saveText.ts";
import { BYTE_ORDER_MARK } from "./textDraft.ts";
import { useHasUnsavedWork } from "./unsavedWork.ts";
import { useTextEditing } from "./useTextEditing.ts";

/**
 * Stands outside the component, so that every render passes the same function.
 */
const readCodeViewer = () => import("../viewers/code/CodeViewerPreview.tsx");

interface TextPreviewProps {
  filePath: string;
  workspaceRoot: string | null;
  type: RendererType;
  text: LoadedText;
  version: FileVersion;
  /**
   * Without this element no edit buttons are drawn.
   */
  headerActions: HTMLElement | null;
  onSaved: (saved: SavedText) => void;
  onDiscard: () => void;
}

/** A text, a Markdown document or a web page, and the source of each for the user to edit. */
export function TextPreview({
  filePath,
  workspaceRoot,
  type,
  text: { content, truncated, binary, foreign },
  version,
  headerActions,
  onSaved,
  onDiscard,
}: TextPreviewProps) {
  const { notices } = useTexts(panelTexts);
  const dark = useSettingsStore((state) => state.theme === "dark");
  // Is never set back: after one failure the source is shown until this component is mounted anew,
  // even if the file has a new version.
  const [hasPageFailed, setPageFailed] = useState(false);
  // Memoised, since a new function would make `HtmlPreview` load the page again.
  const onPageFailure = useCallback(() => setPageFailed(true), []);
  // The mark is taken off the displayed text, and `hasMark` tells `useTextEditing` that the file
  // had one. Content made of the mark and `abc` gives the value `abc`.
  const hasMark = content.startsWith(BYTE_ORDER_MARK);
  const value = hasMark ? content.slice(1) : content;
  // Saving writes UTF-8, and only what was read. That would damage a file in another encoding, or one of which only the
  // beginning was read.
  const isEditable = !truncated && !binary && !foreign;
  // The property `text` was taken apart above, so from here on this name means the state of
  // editing.
  const text = useTextEditing({ filePath, version, hasMark, onSaved, onDiscard });

  // A web page is excepted, since `HtmlPreview` loads it by its path and not from `content`. An
  // open editor stays as well, even if the file has meanwhile become binary.
  if (binary && type !== "html" && !text.editing) {
    return <ViewerNotice icon={Binary} filePath={filePath} title={notices.binary} />;
  }

  // Serves as the editor, as the view of plain text, and as the substitute for a page that failed.
  // Only Markdown asks for wrapped lines.
  const source = (
    <FeatureView
      load={readCodeViewer}
      props={{
        value,
        language: extensionOf(filePath),
        dark,
        wrapsLines: type === "markdown" || undefined,
        paddedForBanner: truncated,
        ariaLabel: baseName(filePath),
        editing: text.editing,
      }}
    />
  );
  // Editing is tested first, so that it wins over the rendered view of Markdown and HTML.
  const draw = (): ReactNode => {
    if (text.editing) return source;
    if (type === "markdown") {
      const document = { filePath, workspaceRoot, content: value, version };
      return <MarkdownPreview paddedForBanner={truncated} {...document} />;
    }
    if (type === "html" && !hasPageFailed) {
      // A new modification time mounts the page anew; `filePath` alone would stay the same and
      // cause no reload.
      return <HtmlPreview key={version.mtime} filePath={filePath} onFailure={onPageFailure} />;
    }
    return source;
  };

  // The buttons also stay when a file under edit ceases to be editable, or the user could neither
  // save nor stop. The size banner is left out over a rendered web page, because that page does
  // not come from the shortened `content`.
  return (
    <>
      {headerActions &&
        (isEditable || text.editing) &&
        createPortal(<EditButtons filePath={filePath} {...text} />, headerActions)}
      {!text.editing && foreign && (
        <NoticeLine>
          {foreign === "unknown" ? notices.notUtf8 : format(notices.isForeign, { encoding: foreign })}
        </NoticeLine>
      )}
      {!text.editing && hasPageFailed && <NoticeLine>{notices.htmlFailed}</NoticeLine>}
      <div className="relative min-h-0 flex-1">
        {draw()}
        {truncated && !text.editing && (type !== "html" || hasPageFailed) && (
          <LargeFileBanner size={version.size} />
        )}
      </div>
    </>
  );
}

/**
 * `editing` is declared again with the viewer's own type; undefined means that the user is not
 * editing.
 */
interface EditButtonsProps extends Omit<ReturnType<typeof useTextEditing>, "editing"> {
  filePath: string;
  editing: TextEditing | undefined;
}

/**
 * Offers only the pencil until editing starts, then saving and stopping. Saving goes through
 * `editing.onSave`, the same object that the source view receives.
 */
function EditButtons({ filePath, editing, isSaving, start, stop }: EditButtonsProps) {
  const { editFile, saveFile } = useI18n().t.shellExtras.panel;
  const { textEditing } = useTexts(panelTexts);
  const isDirty = useHasUnsavedWork(filePath);
  if (!editing) {
    return (
      <IconButton label={editFile} size="icon-xs" onClick={start}>
        <Pencil size={15} />
      </IconButton>
    );
  }
  // Saving is possible only with unsaved work and while no other save is running, so a second
  // click cannot start another.
  return (
    <>
      <IconButton
        label={isSaving ? textEditing.saving : saveFile}
        size="icon-xs"
        variant={isDirty ? "default" : "ghost"}
        disabled={!isDirty || isSaving}
        onClick={editing.onSave}
      >
        {isSaving ? <LoaderCircle size={15} className="animate-spin" /> : <Save size={15} />}
      </IconButton>
      <IconButton label={textEditing.stop} size="icon-xs" onClick={() => void stop()}>
        <X size={15} />
      </IconButton>
    </>
  );
}

/** The line over a text that is shown only in part. The text leaves room for it (`paddedForBanner`). */
function LargeFileBanner({ size }: { size: number }) {
  // Lies over the text and takes no height of its own. The visible line is cut off if it is too
  // long, so the tooltip carries the size as well.
  const { t, format } = useI18n();
  const { largeFileBanner, largeFileTitle } = t.shellExtras.panel;
  const values = { size: megabytesOf(size) };
  return (
    <NoticeLine className="absolute inset-x-0 top-0" title={format(largeFileTitle, values)}>
      <span className="block truncate">{format(largeFileBanner, values)}</span>
    </NoticeLine>
  );
}
