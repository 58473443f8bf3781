import { X } from "lucide-react";
import { Dialog as Primitive } from "radix-ui";
import { useEffect, useEffectEvent, useState } from "react";
import { useStore } from "zustand";
import { useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { CompactHeader } from "./CompactHeader.tsx";
import { CompactPanel } from "./CompactPanel.ts";
import { ConversationScreen } from "./ConversationScreen.tsx";
import { GatewaySetup } from "./GatewaySetup.tsx";
import { HomeScreen } from "./HomeScreen.tsx";
import "./panel.css";
import { ReportSpotlight } from "./ReportSpotlight.tsx";
import { VoiceFoot } from "./VoiceFoot.tsx";
import { VoiceInputStatus } from "./VoiceInputStatus.tsx";

/** The voice assistant over the whole window. It listens for as long as it is open. */
export default function CompactPanelPage({ onClose }: { onClose: () => void }) {
  const { home } = useTexts(compactPanelTexts);
  const [panel, setPanel] = useState<CompactPanel>();
  const close = useEffectEvent(onClose);
  useEffect(() => {
    const opened = new CompactPanel(() => close());
    setPanel(opened);
    void opened.start();
    return () => opened.dispose();
  }, []);
  return (
    <Primitive.Root open onOpenChange={onClose}>
      <Primitive.Portal>
        <Primitive.Content
          aria-describedby={undefined}
          className="voice-panel fixed inset-0 z-(--tavo-layer-panel) flex flex-col items-center bg-canvas text-primary outline-none"
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            (event.currentTarget as HTMLElement).focus();
          }}
          // Toasts, and the question whether a tool may run, lie outside of the panel. A click there must not close it.
          onInteractOutside={(event) => event.preventDefault()}
        >
          <Primitive.Title className="sr-only">{home.characterAlt}</Primitive.Title>
          <header className="flex w-full items-center gap-5 px-8 pt-6 pb-3">
            <CompactHeader />
            <div className="flex gap-1">
              {panel && <MicrophoneMenu panel={panel} />}
              <IconButton label={home.exit} onClick={onClose}>
                <X size={20} />
              </IconButton>
            </div>
          </header>
          {panel && <PanelBody panel={panel} />}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** Shown only when the speech service can be used: without it nothing could recognise what the microphone hears. */
function MicrophoneMenu({ panel }: { panel: CompactPanel }) {
  const isReady = useStore(panel.store, ({ gateway }) => gateway === "ready");
  return isReady && <VoiceInputStatus hands={panel.voice} />;
}

function PanelBody({ panel }: { panel: CompactPanel }) {
  const gateway = useStore(panel.store, (state) => state.gateway);
  const conversationId = useStore(panel.store, (state) => state.conversationId);
  const report = useStore(panel.store, (state) => state.report);
  return (
    <>
      {conversationId ? (
        <ConversationScreen panel={panel} conversationId={conversationId} />
      ) : (
        <div className="overlay-scroll flex min-h-0 w-full flex-1">
          <HomeScreen panel={panel} />
        </div>
      )}
      <footer className="flex min-h-40 w-full shrink-0 flex-col items-center justify-center gap-3 px-8 pt-2 pb-6">
        {gateway === "missing" || gateway === "needs-key" ? (
          <GatewaySetup panel={panel} isMissing={gateway === "missing"} />
        ) : (
          <VoiceFoot panel={panel} />
        )}
      </footer>
      {report && <ReportSpotlight code={report.code} onClose={() => panel.closeReport()} />}
    </>
  );
}
