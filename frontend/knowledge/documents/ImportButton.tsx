import { MessageSquarePlus } from "lucide-react";
import type { ComponentProps } from "react";
import { navigateToChatWithInput } from "../../chat/openConversation.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { Button } from "../../shell/ui/Button.tsx";

/** Opens a new chat with a request to import files. The user adds the files there, and the agent imports them. */
export function ImportButton({ variant }: Pick<ComponentProps<typeof Button>, "variant">) {
  const texts = useTexts(knowledgeBaseTexts).local;
  return (
    <Button variant={variant} onClick={() => navigateToChatWithInput(texts.importRequest)}>
      <MessageSquarePlus size={15} />
      {texts.importInChat}
    </Button>
  );
}
