import { Plus, X } from "lucide-react";
import { useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { Input } from "../../shell/ui/Input.tsx";

export interface KnownId {
  id: string;
  name: string;
}

interface IdListProps {
  inputId: string;
  ids: string[];
  /** People or groups from existing chats. The list shows their names instead of the ids, and suggests them. */
  known: KnownId[];
  /** The list holds one id at most: it must be removed before another can be added. */
  isSingle?: boolean;
  onChange: (ids: string[]) => void;
}

export function IdList({ inputId, ids, known, isSingle = false, onChange }: IdListProps) {
  const { format } = useI18n();
  const texts = useTexts(imChannelSettingsTexts);
  const [typed, setTyped] = useState("");
  const add = (text: string) => {
    const added = text.split(/[\s,，;；]+/).filter(Boolean);
    if (added.length > 0) onChange([...new Set([...ids, ...added])]);
    setTyped("");
  };
  const isFull = isSingle && ids.length > 0;
  const suggested = isFull ? [] : known.filter(({ id }) => !ids.includes(id)).slice(0, 5);
  return (
    <div className="space-y-2">
      {ids.length > 0 && (
        <ul className="flex flex-wrap gap-1.5 pt-1">
          {ids.map((id) => {
            const name = known.find((each) => each.id === id)?.name ?? id;
            return (
              <li
                key={id}
                title={id}
                className="flex h-7 min-w-0 max-w-full items-center rounded-badge bg-accent-soft pl-2 text-accent text-list"
              >
                <span className="truncate">{name}</span>
                <button
                  type="button"
                  aria-label={format(texts.removeId, { id: name })}
                  className="grid size-7 shrink-0 place-items-center rounded-badge hover:bg-hover"
                  onClick={() => onChange(ids.filter((each) => each !== id))}
                >
                  <X size={13} />
                </button>
              </li>
            );
          })}
        </ul>
      )}
      {!isFull && (
        <Input
          id={inputId}
          placeholder={texts.addId}
          autoComplete="off"
          spellCheck={false}
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
          onBlur={() => add(typed)}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
            event.preventDefault();
            add(typed);
          }}
        />
      )}
      {suggested.length > 0 && (
        <div className="flex flex-wrap items-center gap-1.5 text-muted text-note">
          <span>{texts.suggested}</span>
          {suggested.map(({ id, name }) => (
            <button
              key={id}
              type="button"
              title={id}
              className="flex h-6 min-w-0 max-w-48 items-center gap-1 rounded-badge border border-border-strong px-1.5 text-secondary hover:bg-hover"
              onClick={() => onChange([...ids, id])}
            >
              <Plus size={12} className="shrink-0" />
              <span className="truncate">{name}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
