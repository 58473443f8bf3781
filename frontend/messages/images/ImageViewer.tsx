import { Download, X } from "lucide-react";
import { Dialog } from "radix-ui";
import { useI18n } from "../../shell/i18n/language.ts";
import { DialogFrame } from "../../shell/ui/Dialog.tsx";

interface ImageViewerProps {
  url: string;
  alt: string;
  onSave: () => void;
  onClose: () => void;
}

/** An image over the whole window. */
export function ImageViewer({ url, alt, onSave, onClose }: ImageViewerProps) {
  const { t } = useI18n();
  const button = "image-viewer-button flex h-8 items-center gap-1.5 px-2.5 text-list";
  return (
    <DialogFrame
      open
      onClose={onClose}
      className="block w-auto animate-none! border-0 bg-transparent shadow-none"
      scrimClassName="z-(--tavo-layer-confirmation) bg-[rgb(0_0_0/82%)]"
    >
      <Dialog.Title className="sr-only">{alt || t.chat.imagePreview}</Dialog.Title>
      <img
        src={url}
        alt={alt}
        referrerPolicy="no-referrer"
        className="max-h-[calc(100vh-80px)] max-w-[calc(100vw-80px)] rounded-row object-contain"
      />
      <div className="fixed top-3 right-3 flex gap-2">
        <button type="button" className={button} onClick={onSave}>
          <Download size={14} />
          {t.chat.imageDownload}
        </button>
        <Dialog.Close className={button} title={t.common.close} aria-label={t.common.close}>
          <X size={16} />
        </Dialog.Close>
      </div>
    </DialogFrame>
  );
}
