import { type RefObject, useEffect, useEffectEvent, useId, useState } from "react";
import { useWorkspaceStore } from "../../../conversations/workspace/workspaceStore.ts";
import { runSources } from "../../../run/runSources.ts";
import { classNames } from "../../../shell/classNames.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { menuSurface } from "../../../shell/ui/menuLooks.ts";
import { chatInputDraftRepository as drafts } from "../drafts/ChatInputDraftRepository.ts";
import { moveComposerCaret, textBeforeCaret } from "../editor/composerContent.ts";
import { bindExpert } from "./ExpertBindingChip.tsx";
import {
  agentSuggestions,
  type ComposerSuggestion,
  type Mention,
  mentionBeingTyped,
  skillSuggestions,
} from "./suggestionsFor.ts";

interface ComposerSuggestionsProps {
  conversationId: string | null;
  draftKey: string;
  editorRef: RefObject<HTMLElement | null>;
}

/** Offers skills behind a "/" and experts behind an "@". The focus stays in the editor. */
export function ComposerSuggestions(properties: ComposerSuggestionsProps) {
  const mention = useTypedMention(properties.editorRef);
  return mention && <Suggestions key={mention.text[0]} mention={mention} {...properties} />;
}

/** The "/skill" or "@expert" that the user is typing, until he moves the caret away from it. */
function useTypedMention(editorRef: RefObject<HTMLElement | null>): Mention | undefined {
  const [mention, setMention] = useState<Mention>();
  useEffect(() => {
    const editor = editorRef.current;
    if (!editor) return;
    const readInput = () => setMention(mentionBeingTyped(textBeforeCaret(editor)));
    const forgetWhenLeft = () =>
      setMention((typed) =>
        typed && textBeforeCaret(editor) === typed.before + typed.text ? typed : undefined,
      );
    editor.addEventListener("input", readInput);
    document.addEventListener("selectionchange", forgetWhenLeft);
    return () => {
      editor.removeEventListener("input", readInput);
      document.removeEventListener("selectionchange", forgetWhenLeft);
    };
  }, [editorRef]);
  return mention;
}

function Suggestions({
  mention,
  conversationId,
  draftKey,
  editorRef,
}: ComposerSuggestionsProps & { mention: Mention }) {
  const isSkill = mention.text.startsWith("/");
  const workspacePath = useWorkspaceStore((state) => state.currentPath);
  const [suggest, setSuggest] = useState<(mention: Mention) => ComposerSuggestion[]>();
  const [isDismissed, setIsDismissed] = useState(false);
  useEffect(() => {
    const { skills, experts } = runSources();
    if (isSkill) {
      void skills(workspacePath).then((all) =>
        setSuggest(() => (typed: Mention) => skillSuggestions(all, typed, drafts.read(draftKey).text)),
      );
    } else {
      void experts(workspacePath).then((all) =>
        setSuggest(() => (typed: Mention) => agentSuggestions(all, typed)),
      );
    }
  }, [isSkill, workspacePath, draftKey]);

  const apply = ({ name, description }: ComposerSuggestion) => {
    const editor = editorRef.current;
    if (!editor) return;
    setIsDismissed(true);
    const { text, selectedSkills } = drafts.read(draftKey);
    let { before } = mention;
    let after = text.slice(before.length + mention.text.length);
    if (isSkill) {
      // "/name" calls the skill only when it stands between blanks.
      before += `${/\S$/.test(before) ? " " : ""}/${name} `;
      after = after.replace(/^ /, "");
    } else {
      bindExpert(conversationId, name);
    }
    drafts.change(draftKey, {
      text: before + after,
      ...(isSkill && { selectedSkills: [...selectedSkills, { name, description }] }),
    });
    moveComposerCaret(editor, before.length);
  };

  const suggestions = isDismissed ? [] : (suggest?.(mention) ?? []);
  if (suggestions.length === 0) return null;
  return (
    <SuggestionsPopup
      key={mention.text}
      mark={isSkill ? "/" : "@"}
      suggestions={suggestions}
      editorRef={editorRef}
      onApply={apply}
      onDismiss={() => setIsDismissed(true)}
    />
  );
}

interface SuggestionsPopupProps {
  mark: "/" | "@";
  suggestions: ComposerSuggestion[];
  editorRef: RefObject<HTMLElement | null>;
  onApply: (suggestion: ComposerSuggestion) => void;
  onDismiss: () => void;
}

function SuggestionsPopup({ mark, suggestions, editorRef, onApply, onDismiss }: SuggestionsPopupProps) {
  const texts = useI18n().t.chatExtras.composer;
  const id = useId();
  const [selectedIndex, setSelectedIndex] = useState(0);

  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, isComposing, shiftKey, altKey } = event;
    // While an input method is composing, the arrow keys and Enter choose among its words, not among the suggestions.
    if (isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: suggestions.length - 1 }[key];
    const selected = suggestions[selectedIndex];
    if (step !== undefined) setSelectedIndex((selectedIndex + step) % suggestions.length);
    else if (selected && (key === "Tab" || key === "Enter") && !shiftKey && !altKey) onApply(selected);
    else if (key === "Escape") onDismiss();
    else return;
    event.preventDefault();
    event.stopPropagation();
  });

  useEffect(() => {
    const editor = editorRef.current;
    const listener = (event: KeyboardEvent) => takeKey(event);
    editor?.addEventListener("keydown", listener);
    editor?.setAttribute("aria-controls", id);
    editor?.setAttribute("aria-activedescendant", id + selectedIndex);
    document.getElementById(id + selectedIndex)?.scrollIntoView({ block: "nearest" });
    return () => {
      editor?.removeEventListener("keydown", listener);
      editor?.removeAttribute("aria-controls");
      editor?.removeAttribute("aria-activedescendant");
    };
  }, [editorRef, id, selectedIndex]);

  return (
    <div
      id={id}
      role="listbox"
      tabIndex={0}
      aria-label={mark === "/" ? texts.skillSuggestions : texts.expertSuggestions}
      onMouseDown={(event) => event.preventDefault()}
      className={classNames(
        menuSurface,
        "overlay-scroll absolute inset-x-0 bottom-full mb-2 max-h-[min(320px,40vh)] scroll-py-1",
      )}
    >
      {suggestions.map((suggestion, index) => (
        <button
          key={suggestion.name}
          id={id + index}
          type="button"
          role="option"
          tabIndex={-1}
          aria-selected={index === selectedIndex}
          onClick={() => onApply(suggestion)}
          className="flex w-full gap-2 rounded-row px-2.5 py-1.5 text-left text-list hover:bg-hover aria-selected:bg-accent-soft"
        >
          <span
            className={classNames(
              "w-3 shrink-0 text-center font-medium",
              mark === "/" ? "text-clay" : "text-accent",
            )}
          >
            {mark}
          </span>
          <span className="min-w-0 flex-1 *:block *:truncate">
            <span className="font-medium">{suggestion.name}</span>
            <span className="text-note text-secondary">{suggestion.description}</span>
            {suggestion.trigger && <span className="text-note text-secondary">/{suggestion.trigger}</span>}
          </span>
        </button>
      ))}
    </div>
  );
}
