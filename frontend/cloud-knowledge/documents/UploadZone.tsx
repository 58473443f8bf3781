/*
 * Accepts one file at a time, dropped on the button or chosen through the hidden input that the
 * button opens. Both ways end in `take`, which sends web pages to the import dialog and everything
 * else to `uploadDoc`. The progress, the success and the error are read from the store, so they
 * show the state of the upload wherever it was started.
 */
import { Check, CloudUpload, LoaderCircle, X } from "lucide-react";
import { useRef, useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { SUPPORTED_DOC_EXTENSIONS } from "../client/validateUploadFile.ts";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

/**
 * Matches the end of the name in any case: `Page.HTM` is a web page, `page.html.txt` is not.
 */
const WEB_PAGE = /\.html?$/i;
/**
 * `join()` puts commas between the entries, as the `accept` attribute requires. It filters the
 * file chooser but not dropped files.
 */
const OFFERED = [...SUPPORTED_DOC_EXTENSIONS, ".html", ".htm"].join();

/** Takes a dropped or chosen file. A document is uploaded; for a web page, the import dialog opens. */
export function UploadZone() {
  const texts = useTexts(cloudKnowledgeTexts).document;
  const isUploading = useKnowledgeBaseStore(({ uploading }) => uploading);
  const hasUploaded = useKnowledgeBaseStore(({ uploadResult }) => uploadResult !== undefined);
  const [isOver, setOver] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  const take = (file: File | undefined) => {
    const { openUrlParseDialog, uploadDoc } = useKnowledgeBaseStore.getState();
    // There is no file when something else, such as selected text, was dropped. During an upload a
    // further file is ignored.
    if (!file || isUploading) return;
    if (WEB_PAGE.test(file.name)) openUrlParseDialog(file);
    else void uploadDoc(file);
  };
  // A running upload comes first, since the result of an earlier one may still be in the store.
  const Icon = isUploading ? LoaderCircle : hasUploaded ? Check : CloudUpload;
  // `onDragOver` must prevent the default, or the browser would not allow a drop here.
  return (
    <div>
      <button
        type="button"
        disabled={isUploading}
        className={classNames(
          "flex w-full items-center gap-3 rounded-card border border-dashed px-4 py-3 text-left transition-colors duration-120",
          isOver ? "border-accent bg-accent-soft" : "border-border-strong bg-sunken hover:border-accent",
        )}
        onClick={() => chooser.current?.click()}
        onDragEnter={() => setOver(true)}
        onDragOver={(event) => event.preventDefault()}
        onDragLeave={({ currentTarget, relatedTarget }) => {
          // The event also fires when the pointer moves onto the icon or the text inside the
          // button, and the highlight must survive that. Outside the window `relatedTarget` is
          // null, which `contains` answers with false, so the highlight goes.
          if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false);
        }}
        onDrop={(event) => {
          // Without this the browser may open the dropped file in place of the app.
          event.preventDefault();
          // A drop isn't followed by a `dragleave`, so the highlight has to be cleared here.
          setOver(false);
          take(event.dataTransfer.files[0]);
        }}
      >
        <Icon
          size={20}
          className={classNames(
            "shrink-0",
            isUploading ? "animate-spin text-accent" : hasUploaded ? "text-success" : "text-muted",
          )}
        />
        <span className="min-w-0 flex-1">
          <span role="status" className="block text-list">
            {isUploading ? (
              texts.uploading
            ) : hasUploaded ? (
              texts.uploaded
            ) : (
              <>
                {texts.dropHere} <span className="text-accent">{texts.clickToSelect}</span>
              </>
            )}
          </span>
          <span className="block truncate text-muted text-note">
            {format(texts.supportedFormats, { extensions: SUPPORTED_DOC_EXTENSIONS.join(", ") })}
          </span>
        </span>
      </button>
      <input
        ref={chooser}
        type="file"
        hidden
        accept={OFFERED}
        onChange={({ target }) => {
          // Must come before the reset, which empties `files`.
          take(target.files?.[0]);
          // Otherwise choosing the same file again would fire no change event.
          target.value = "";
        }}
      />
      <UploadError />
    </div>
  );
}

/**
 * Stays below the zone until the user closes it or the store drops the error.
 */
function UploadError() {
  const { t } = useI18n();
  const error = useKnowledgeBaseStore(({ uploadError }) => uploadError);
  if (!error) return null;
  return (
    <div
      role="alert"
      className="mt-2 flex select-text items-start gap-2 rounded-row bg-danger-soft py-1.5 pr-1.5 pl-3 text-danger text-list"
    >
      <span className="wrap-anywhere min-w-0 flex-1 py-0.5">{error}</span>
      <IconButton
        label={t.common.close}
        size="icon-xs"
        className="size-6 text-danger"
        onClick={() => useKnowledgeBaseStore.getState().resetUploadState()}
      >
        <X size={13} />
      </IconButton>
    </div>
  );
}
