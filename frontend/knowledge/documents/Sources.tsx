import type { KnowledgeSource } from "../../../shared/knowledge/records.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { openSource } from "../knowledgeStore.ts";

/** From what a page says to the document that says it. */
export function Sources({ sources }: { sources: readonly KnowledgeSource[] }) {
  const texts = useTexts(knowledgeBaseTexts).local;
  if (sources.length === 0) return <div className="h-5" />;
  return (
    <ul
      aria-label={texts.sources}
      className="wrap-anywhere mt-2 mb-5 flex select-text flex-wrap gap-x-3 gap-y-1 text-muted text-note"
    >
      <li aria-hidden>{texts.sources}</li>
      {sources.map(({ name, path }) => (
        <li key={path ?? name}>
          {path === undefined ? (
            name === "conversation" ? (
              texts.fromConversation
            ) : (
              name
            )
          ) : (
            <button
              type="button"
              className="text-left text-accent hover:underline"
              onClick={() => openSource(path)}
            >
              {name}
            </button>
          )}
        </li>
      ))}
    </ul>
  );
}
