import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { getI18n, useI18n } from "../../shell/i18n/language.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { Composer } from "../composer/Composer.tsx";
import { QuickBusinessEntry } from "./QuickBusinessEntry.tsx";

/** Where a conversation begins. */
export function WelcomePage() {
  useI18n();
  const greeting = productEdition.welcome.subtitle || getI18n().chat.welcomeGreeting[greetingKey()];
  return (
    <div className="welcome">
      <img src="/welcome.svg" alt="" draggable={false} className="welcome-picture" />
      <div className="overlay-scroll grid h-full">
        <div className="welcome-column">
          <header className="text-center">
            <WelcomeTitle {...productEdition.welcome} />
            <p key={greeting} className="welcome-greeting">
              {greeting}
            </p>
          </header>
          <QuickBusinessEntry onSelectPrompt={useChatStore.getState().setPendingInput} />
          <Composer conversationId={null} />
        </div>
      </div>
    </div>
  );
}

/** The highlighted words stand out where the title has them. */
function WelcomeTitle({ title, highlight }: { title: string; highlight: string }) {
  const [before = "", ...after] = title.split(highlight);
  return (
    <h2 className="text-balance font-semibold text-welcome">
      {before}
      {after.length > 0 && <span className="text-accent">{highlight}</span>}
      {after.join(highlight)}
    </h2>
  );
}

function greetingKey(hour = new Date().getHours()) {
  if (hour < 5 || hour >= 23) return "night";
  if (hour < 11) return "morning";
  if (hour < 13) return "noon";
  return hour < 18 ? "afternoon" : "evening";
}
