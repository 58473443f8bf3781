import { useState } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { Composer } from "../composer/Composer.tsx";
import { useExpert } from "../useExpert.ts";
import { ExpertIntroduction, SamplePrompts } from "./ExpertIntroduction.tsx";
import { QuickBusinessEntry } from "./QuickBusinessEntry.tsx";

/** The page on which a new conversation begins. */
export function WelcomePage() {
  const { setPendingInput } = useChatStore.getState();
  const expert = useExpert(useChatStore(({ pendingAgentName }) => pendingAgentName));
  const [hasText, setHasText] = useState(false);
  const prompts = expert?.samplePrompts ?? [];
  return (
    <div className="welcome">
      {!expert && <img src="/welcome.svg" alt="" draggable={false} className="welcome-picture" />}
      <div className="overlay-scroll grid h-full">
        <div className="welcome-column">
          {expert ? (
            <ExpertIntroduction expert={expert} />
          ) : (
            <>
              <Greeting />
              <QuickBusinessEntry onSelectPrompt={setPendingInput} />
            </>
          )}
          <Composer conversationId={null} onInputChange={setHasText} />
          {prompts.length > 0 && !hasText && (
            <SamplePrompts prompts={prompts} onSelectPrompt={setPendingInput} />
          )}
        </div>
      </div>
    </div>
  );
}

function Greeting() {
  const { t } = useI18n();
  const { title, highlight, subtitle } = productEdition.welcome;
  const greeting = subtitle || t.chat.welcomeGreeting[greetingKey()];
  // Cut the title at the words that are shown in another colour. It need not contain them.
  const [before = "", ...after] = title.split(highlight);
  return (
    <header className="text-center">
      <h2 className="text-balance font-semibold text-welcome">
        {before}
        {after.length > 0 && <span className="text-accent">{highlight}</span>}
        {after.join(highlight)}
      </h2>
      <p key={greeting} className="welcome-greeting">
        {greeting}
      </p>
    </header>
  );
}

function greetingKey(hour = new Date().getHours()) {
  if (hour < 5 || hour >= 23) return "night";
  if (hour < 11) return "morning";
  if (hour < 13) return "noon";
  return hour < 18 ? "afternoon" : "evening";
}
