import { FileHeadphone, FileVideoCamera } from "lucide-react";
import { useState } from "react";
import { baseName } from "../../../shared/fileNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { ViewerNotice } from "./ViewerNotice.tsx";

interface MediaPreviewProps {
  type: "audio" | "video";
  url: string;
  filePath: string;
}

export function MediaPreview({ type, url, filePath }: MediaPreviewProps) {
  const { notices } = useTexts(panelTexts);
  const [hasFailed, setFailed] = useState(false);
  const Icon = type === "audio" ? FileHeadphone : FileVideoCamera;
  if (hasFailed) return <ViewerNotice icon={Icon} filePath={filePath} title={notices.notPlayable} />;
  const player = {
    src: url,
    controls: true,
    "aria-label": baseName(filePath),
    onError: () => setFailed(true),
  };
  if (type === "audio") {
    return (
      <div className="flex size-full flex-col items-center justify-center gap-5 bg-sunken p-6">
        <Icon size={40} strokeWidth={1.3} className="text-faint" />
        <audio {...player} className="w-full max-w-120" />
      </div>
    );
  }
  return <video {...player} className="size-full bg-sunken object-contain" />;
}
