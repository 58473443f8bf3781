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
    texts: (language) => questionScreenTexts[language].broadcast,
  },
};

/** The screen on which visitors ask questions and the avatar answers them from the account's knowledge bases. */
export default function KnowledgeBaseMainView(presented: MainViewProps) {
  return (
    <ConversationScreen
      {...presented}
      presenting={ANSWERING}
      shownText={completeAnswer}
      hasListeningSwitch={presented.config.demoMode === "limited"}
    />
  );
}
