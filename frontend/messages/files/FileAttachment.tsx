import { useState } from "react";
import { isUserFacingDeliverablePath } from "../../../shared/fileEffects.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useChatScope } from "../chatScope.ts";
import { ImageZoom } from "../images/ImageZoom.tsx";
import { FileChip } from "./FileChip.tsx";
import { filePreview } from "./filePreview.ts";
import { getOpenWithLabel, isImageFile } from "./fileTypes.ts";
import { openFile } from "./openFile.ts";

interface FileAttachmentProps {
  path: string;
  description?: string;
}

/**
 * A file that a turn made. A click shows it beside the chat. Where that is not possible, an image opens over the whole
 * window, and any other file in its own program.
 */
export function FileAttachment({ path, description }: FileAttachmentProps) {
  const { t } = useI18n();
  const scope = useChatScope();
  const [isZoomed, setIsZoomed] = useState(false);
  const canPreview = filePreview() !== undefined;
  const opensOverWindow = !canPreview && isImageFile(path);
  const action = () => {
    if (canPreview) return t.chatExtras.attachments.preview;
    return opensOverWindow ? t.chat.clickToViewFull : getOpenWithLabel(path) || t.chat.openWithDefaultApp;
  };
  return (
    <>
      <FileChip
        path={path}
        title={[action(), description].filter(Boolean).join(" · ")}
        opensProgram={canPreview && isUserFacingDeliverablePath(path)}
        onPress={() => (opensOverWindow ? setIsZoomed(true) : void openFile(path, scope))}
      />
      {isZoomed && <ImageZoom path={path} onClose={() => setIsZoomed(false)} />}
    </>
  );
}
