import { useEffect } from "react";
import { baseName } from "../../../shared/fileNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { useChatScope } from "../chatScope.ts";
import { ImageViewer } from "./ImageViewer.tsx";
import { saveImage } from "./saveImage.ts";
import { useImageUrl } from "./useImageUrl.ts";

interface ImageZoomProps {
  path: string;
  onClose: () => void;
}

/** Opens an image over the whole window although the page has no thumbnail of it. */
export function ImageZoom({ path, onClose }: ImageZoomProps) {
  const { t } = useI18n();
  const scope = useChatScope();
  const source = encodeURIComponent(path);
  const { url, failed } = useImageUrl(source, true);

  useEffect(() => {
    if (!failed) return;
    showFailure(t.chat.openFailed, t.chat.fileMissing);
    onClose();
  }, [failed, onClose, t]);

  if (!url) return null;
  return (
    <ImageViewer
      url={url}
      alt={baseName(path)}
      onSave={() => void saveImage(source, scope)}
      onClose={onClose}
    />
  );
}
