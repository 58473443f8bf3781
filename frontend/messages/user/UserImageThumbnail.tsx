import { ImageOff } from "lucide-react";
import { useRef, useState } from "react";
import type { ImageBlock } from "../../../shared/conversation.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useChatScope } from "../chatScope.ts";
import { filePreview } from "../files/filePreview.ts";
import { openFile } from "../files/openFile.ts";
import { ImageViewer } from "../images/ImageViewer.tsx";
import { saveImage } from "../images/saveImage.ts";
import { useImageUrl } from "../images/useImageUrl.ts";
import { useNearViewport } from "../useNearViewport.ts";

/** An image that the user sent. Stored messages only name its file, which is read when it comes into view. */
export function UserImageThumbnail({ image }: { image: ImageBlock }) {
  const { t } = useI18n();
  const scope = useChatScope();
  const frame = useRef<HTMLDivElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const { media_type, data } = image.source;
  const source = data ? `data:${media_type};base64,${data}` : encodeURIComponent(image.filePath ?? "");
  const { url, failed, onError } = useImageUrl(source, useNearViewport(frame));
  const open = () => {
    const preview = filePreview();
    if (!preview) setIsOpen(true);
    else if (image.filePath) void openFile(image.filePath, scope);
    else preview(source);
  };
  return (
    <div ref={frame} className="user-thumbnail">
      {url ? (
        <button type="button" title={t.chat.clickToViewFull} onClick={open}>
          <img src={url} alt="" onError={onError} className="size-full object-cover" />
        </button>
      ) : failed ? (
        <span title={t.chat.imageExpired} className="grid size-full place-items-center text-faint">
          <ImageOff size={20} />
        </span>
      ) : (
        <span className="block size-full animate-pulse bg-hover" />
      )}
      {isOpen && (
        <ImageViewer
          url={url}
          alt=""
          onSave={() => void saveImage(source, scope)}
          onClose={() => setIsOpen(false)}
        />
      )}
    </div>
  );
}
