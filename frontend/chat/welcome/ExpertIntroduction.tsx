import type { ExpertPackage } from "../../../shared/experts.ts";
import { AgentAvatar } from "../../messages/subagents/AgentAvatar.tsx";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";

/** Introduces the expert who will answer the new conversation. */
export function ExpertIntroduction({ expert }: { expert: ExpertPackage }) {
  const { locale } = useI18n();
  const { name, displayNames, description, intro, avatar } = expert;
  const shownName = displayNames?.[locale] ?? name;
  return (
    <header className="flex flex-col items-center text-center">
      <AgentAvatar name={name} avatar={avatar} className="size-20 rounded-full text-[40px] [&>svg]:size-8" />
      <h2 className="mt-4 font-semibold text-welcome">{shownName}</h2>
      <p className="mt-1 max-w-130 text-balance text-muted">{description}</p>
      {intro && <p className="mt-3 max-w-150 whitespace-pre-line text-secondary">{intro}</p>}
    </header>
  );
}

interface SamplePromptsProps {
  prompts: readonly string[];
  onSelectPrompt: (prompt: string) => void;
}

export function SamplePrompts({ prompts, onSelectPrompt }: SamplePromptsProps) {
  const { t } = useI18n();
  return (
    <section className="w-full">
      <h3 className="mb-2 text-muted text-note">{t.toolbox.agentSamplePrompts}</h3>
      <div className="grid grid-cols-2 gap-2">
        {[...new Set(prompts)].map((prompt) => (
          <Button
            key={prompt}
            variant="outline"
            title={prompt}
            className="h-auto min-h-10 justify-start whitespace-normal px-3 py-2 text-left font-normal"
            onClick={() => onSelectPrompt(prompt)}
          >
            <span className="line-clamp-2">{prompt}</span>
          </Button>
        ))}
      </div>
    </section>
  );
}
