import { type RefObject, useEffect } from "react";
import { useShallow } from "zustand/react/shallow";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { noPendingInput } from "../../conversations/chat/pendingInput.ts";
import { type ChatInputDraft, joinDrafts } from "./drafts/ChatInputDraft.ts";
import { chatInputDraftRepository as drafts } from "./drafts/ChatInputDraftRepository.ts";
import { moveComposerCaretToBlank, moveComposerCaretToEnd } from "./editor/caret.ts";
import { knowledgeReferencePolicy } from "./references/KnowledgeReferencePolicy.ts";
import { mailToken } from "./references/mailReferences.ts";

/**
 * The text that was last put into the composer for the user. If he has not changed it, the next such text replaces it.
 */
let prepared = "";

/** Puts into the composer what other screens have prepared for it. The user can change it before he sends it. */
export function usePendingInput(
  draftKey: string,
  editorRef: RefObject<HTMLElement | null>,
  isMain: boolean,
): void {
  const pending = useChatStore(
    useShallow(({ pendingInput, pendingMailRefs, pendingKnowledgeRefs, pendingAutoSkill }) => ({
      pendingInput,
      pendingMailRefs,
      pendingKnowledgeRefs,
      pendingAutoSkill,
    })),
  );
  useEffect(() => {
    if (!isMain) return;
    const { pendingInput, pendingMailRefs, pendingKnowledgeRefs, pendingAutoSkill } = pending;
    const tokens = [
      // The prepared text may already begin with the call of the skill.
      pendingAutoSkill && !pendingInput?.startsWith(`/${pendingAutoSkill} `) && `/${pendingAutoSkill}`,
      ...pendingMailRefs.map(({ uid }) => mailToken(uid)),
      ...pendingKnowledgeRefs.map(({ path, kind }) => knowledgeReferencePolicy.token(path, kind)),
    ].filter(Boolean);
    if (!pendingInput && tokens.length === 0) return;
    const addition: ChatInputDraft = {
      text: [...tokens, pendingInput ?? ""].join(" "),
      images: [],
      files: [],
      selectedSkills: pendingAutoSkill ? [{ name: pendingAutoSkill }] : [],
      mailRefs: pendingMailRefs,
      knowledgeRefs: pendingKnowledgeRefs,
    };
    const draft = drafts.read(draftKey);
    const isUnchanged = prepared !== "" && draft.text.endsWith(prepared);
    const typed = isUnchanged
      ? { ...draft, text: draft.text.slice(0, -prepared.length).replace(/\n$/, "") }
      : draft;
    prepared = addition.text;
    drafts.change(draftKey, joinDrafts(typed, addition));
    const { pendingAgentName: _, ...taken } = noPendingInput;
    useChatStore.setState(taken);
    if (!editorRef.current) return;
    // Only a text for a new conversation has blanks to fill in. What is put into an existing one is an answer from a
    // side chat, in which brackets are plain text.
    const isNew = draftKey === drafts.keyFor(null);
    (isNew ? moveComposerCaretToBlank : moveComposerCaretToEnd)(editorRef.current);
  }, [draftKey, editorRef, isMain, pending]);
}
