import { type RefObject, useEffect } from "react";
import { useShallow } from "zustand/react/shallow";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { noPendingInput } from "../../conversations/chat/pendingInput.ts";
import { type ChatInputDraft, joinDrafts } from "./drafts/ChatInputDraft.ts";
import { chatInputDraftRepository as drafts } from "./drafts/ChatInputDraftRepository.ts";
import { moveComposerCaretToBlank, moveComposerCaretToEnd } from "./editor/caret.ts";
import { knowledgeReferencePolicy } from "./references/KnowledgeReferencePolicy.ts";
import { mailToken } from "./references/mailReferences.ts";

/** What was put into the composer last. Unless the user has changed it, the next thing replaces it. */
let prepared = "";

/** Shows in the composer what other screens have prepared for it, for the user to go on with. */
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
      // A prepared text may call the skill itself.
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
    // Into a conversation comes an answer from a side chat, and its brackets are no blanks.
    const isNew = draftKey === drafts.keyFor(null);
    (isNew ? moveComposerCaretToBlank : moveComposerCaretToEnd)(editorRef.current);
  }, [draftKey, editorRef, isMain, pending]);
}
