import { useEffect, useState } from "react";
import { attachedCopyOf } from "../../../shared/attachmentName.ts";
import { findAttachmentOrigin } from "../../shell/desktopBridge/conversationFiles.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { NoticeLine } from "./NoticeLine.tsx";
import { usePreviewStore } from "./previewStore.ts";
import { isTextType, type RendererType } from "./rendererType.ts";

/**
 * Tells the user, above a file that he can edit, that it is the chat's copy of a file he has attached. Otherwise he
 * would look for his changes in the original.
 */
export function CopyNotice({ filePath, type }: { filePath: string; type: RendererType }) {
  const { notices } = useTexts(panelTexts);
  const copy = isTextType(type) || type === "xlsx" ? attachedCopyOf(filePath) : undefined;
  const [origin, setOrigin] = useState<string | null>(null);
  const { conversationId, name } = copy ?? {};
  useEffect(() => {
    if (!conversationId || !name) return;
    let isCurrent = true;
    findAttachmentOrigin(conversationId, name)
      .then(({ path }) => isCurrent && setOrigin(path))
      .catch(() => {});
    return () => {
      isCurrent = false;
    };
  }, [conversationId, name]);
  if (!copy) return null;
  if (!origin) return <NoticeLine>{notices.isCopy}</NoticeLine>;
  return (
    <NoticeLine
      actionLabel={notices.openOriginal}
      onAction={() => usePreviewStore.getState().openPreview(origin)}
    >
      {notices.isCopy}
    </NoticeLine>
  );
}
