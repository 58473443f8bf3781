import { Ear, EarOff } from "lucide-react";
import { useState } from "react";
import { getTexts, useTexts } from "../../../shell/i18n/language.ts";
import { questionScreenTexts } from "../../../shell/i18n/texts/questionScreen.ts";
import { summarizeKbIntent } from "../../broadcast/summaries/summaries.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import { ConversationScreen } from "../shared/ConversationScreen.tsx";
import type { PanelVariant } from "../shared/MarlunChatPanel.tsx";
import { completeAnswer, getKbBroadcastSegments } from "./answerFormat.ts";
import { runKbScreenChat } from "./runKbScreenChat.ts";

const ANSWERING: PanelVariant["presenting"] = {
  runTurn: runKbScreenChat,
  takesEverything: true,
  finishesSpeaking: true,
  broadcast: {
    writeConfirmation: summarizeKbIntent,
    spokenParts: getKbBroadcastSegments,
    dropsWaitingAtEnd: true,
    texts: () => getTexts(questionScreenTexts).broadcast,
  },
};

/** Visitors ask, and the figure answers from the account's knowledge bases. */
export default function KnowledgeBaseMainView(presented: MainViewProps) {
  const isLimited = presented.config.demoMode === "limited";
  const [isListening, setIsListening] = useState(!isLimited);
  return (
    <ConversationScreen
      {...presented}
      presenting={{ ...ANSWERING, onUtterance: () => !isListening }}
      shownText={completeAnswer}
      controls={
        isLimited && <ListeningSwitch isOn={isListening} onChange={() => setIsListening(!isListening)} />
      }
    />
  );
}

function ListeningSwitch({ isOn, onChange }: { isOn: boolean; onChange: () => void }) {
  const texts = useTexts(questionScreenTexts);
  const Icon = isOn ? Ear : EarOff;
  return (
    <button
      type="button"
      role="switch"
      aria-checked={isOn}
      onClick={onChange}
      className={`pointer-events-auto flex h-16 w-full items-center justify-center gap-3 rounded-[16px] border text-[24px] ${isOn ? "border-accent bg-accent-soft text-accent" : "border-border bg-sunken hover:bg-hover"}`}
    >
      <Icon size={26} />
      {isOn ? texts.listening : texts.notListening}
    </button>
  );
}
