import { ImageOff } from "lucide-react";
import { useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { ViewerNotice } from "./ViewerNotice.tsx";

interface ImagePreviewProps {
  url: string;
  /** Absent for a picture from the chat that is no file. */
  filePath?: string;
}

export function ImagePreview({ url, filePath }: ImagePreviewProps) {
  const { t } = useI18n();
  const { notices } = useTexts(panelTexts);
  const [hasFailed, setFailed] = useState(false);
  if (hasFailed) return <ViewerNotice icon={ImageOff} filePath={filePath} title={notices.notDrawn} />;
  return (
    <div className="picture-ground grid size-full place-items-center p-4">
      <img
        src={url}
        alt={t.shellExtras.panel.imagePreview}
        className="max-h-full min-h-0 min-w-0 max-w-full object-contain"
        onError={() => setFailed(true)}
      />
    </div>
  );
}
