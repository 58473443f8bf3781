import { useEffect, useState } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import type { ShareBundle } from "../../conversations/share/ShareBundle.ts";
import { formatFileSize } from "../../messages/files/formatFileSize.ts";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { shareTexts } from "../../shell/i18n/texts/share.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { BundlePreview } from "./BundlePreview.tsx";
import { saveConversationPage } from "./saveConversationPage.ts";

interface ShareExportDialogProps {
  conversationId: string;
  onClose: () => void;
}

/** Shows a conversation as others will see it, and saves it as an HTML page. */
export default function ShareExportDialog({ conversationId, onClose }: ShareExportDialogProps) {
  const { t } = useI18n();
  const texts = useTexts(shareTexts);
  const [{ bundle, error }, setPhase] = useState<{ bundle?: ShareBundle; error?: string }>({});
  const [isExporting, setExporting] = useState(false);

  useEffect(() => {
    let isWanted = true;
    useChatStore
      .getState()
      .exportConversationForShare(conversationId)
      .then(
        (bundle) => isWanted && setPhase(bundle ? { bundle } : { error: "conversation not found" }),
        (failure) => isWanted && setPhase({ error: failureText(failure) }),
      );
    return () => {
      isWanted = false;
    };
  }, [conversationId]);

  const save = (ready: ShareBundle) => {
    setExporting(true);
    saveConversationPage(ready)
      .then(
        (isSaved) => isSaved && onClose(),
        (failure) => setPhase({ error: failureText(failure) }),
      )
      .finally(() => setExporting(false));
  };

  return (
    <Dialog
      open
      onClose={onClose}
      title={texts.exportDialogTitle}
      description={`${texts.tierStandard} — ${texts.tierNote}`}
      className="h-160 w-180"
      footer={
        <>
          {bundle && <StatsLine bundle={bundle} />}
          <Button variant="ghost" onClick={onClose}>
            {t.common.cancel}
          </Button>
          <Button disabled={!bundle || isExporting} onClick={() => bundle && save(bundle)}>
            {texts.exportBtn}
          </Button>
        </>
      }
    >
      {bundle ? (
        <BundlePreview messages={bundle.messages} />
      ) : (
        <div
          role="status"
          className="grid h-full place-items-center rounded-card bg-sunken text-list text-muted"
        >
          {error === undefined ? texts.loading : <ErrorState title={format(texts.exportError, { error })} />}
        </div>
      )}
    </Dialog>
  );
}

function StatsLine({ bundle: { messages, stats } }: { bundle: ShareBundle }) {
  const texts = useTexts(shareTexts);
  const figures = [
    format(texts.statsMessages, { count: messages.length }),
    format(texts.statsAttachments, { count: stats.attachmentCount }),
    format(texts.statsSize, { size: formatFileSize(stats.sizeBytes) }),
  ];
  return <p className="mr-auto self-center text-muted text-note tabular-nums">{figures.join(" · ")}</p>;
}
