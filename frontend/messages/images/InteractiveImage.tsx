import { Download, Expand, ImageOff, LoaderCircle } from "lucide-react";
import { useRef, useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useChatScope } from "../chatScope.ts";
import { useNearViewport } from "../useNearViewport.ts";
import { ImageViewer } from "./ImageViewer.tsx";
import { saveImage } from "./saveImage.ts";
import { useImageUrl } from "./useImageUrl.ts";

interface InteractiveImageProps {
  /** A web or data address, or a path as the message names it. */
  source: string;
  alt?: string;
  /** Sets another maximum size than 240 × 240 px. */
  className?: string;
}

/** A thumbnail that opens over the whole window and can be saved. */
export function InteractiveImage({ source, alt = "", className }: InteractiveImageProps) {
  const { t } = useI18n();
  const scope = useChatScope();
  const frame = useRef<HTMLSpanElement>(null);
  const { url, failed, onError } = useImageUrl(source, useNearViewport(frame));
  const [isOpen, setIsOpen] = useState(false);
  const [isSaving, setIsSaving] = useState(false);

  const save = async () => {
    if (isSaving) return;
    setIsSaving(true);
    await saveImage(source, scope);
    setIsSaving(false);
  };
  const SaveIcon = isSaving ? LoaderCircle : Download;

  return (
    <span ref={frame} className="image-frame">
      {url ? (
        <>
          <button type="button" title={t.chat.clickToViewFull} onClick={() => setIsOpen(true)}>
            <img
              src={url}
              alt={alt}
              loading="lazy"
              referrerPolicy="no-referrer"
              onError={onError}
              className={classNames("max-h-60 max-w-60 object-contain", className)}
            />
          </button>
          <span className="image-actions">
            <button
              type="button"
              title={t.chat.clickToViewFull}
              aria-label={t.chat.clickToViewFull}
              onClick={() => setIsOpen(true)}
            >
              <Expand size={14} />
            </button>
            <button
              type="button"
              title={t.chat.imageDownload}
              aria-label={t.chat.imageDownload}
              onClick={() => void save()}
            >
              <SaveIcon size={14} className={isSaving ? "animate-spin" : undefined} />
            </button>
          </span>
        </>
      ) : (
        <span className="image-placeholder">
          {failed ? (
            <>
              <ImageOff size={16} />
              {alt || t.chat.imagePreview}
            </>
          ) : (
            <LoaderCircle size={16} className="animate-spin" />
          )}
        </span>
      )}
      {isOpen && (
        <ImageViewer url={url} alt={alt} onSave={() => void save()} onClose={() => setIsOpen(false)} />
      )}
    </span>
  );
}
