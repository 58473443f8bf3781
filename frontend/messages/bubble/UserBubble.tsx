import { useState } from "react";
import { splitAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import { MAIL_ORDER, splitCitations } from "../../../shared/citations.ts";
import type { ChatUserMessage } from "../../../shared/conversation.ts";
import { ownWords } from "../../../shared/ownWords.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { useChatScope } from "../chatScope.ts";
import { CitationChips } from "../user/CitationChips.tsx";
import { UserAttachmentChip } from "../user/UserAttachmentChip.tsx";
import { UserImageThumbnail } from "../user/UserImageThumbnail.tsx";
import { UserMessageContent } from "../user/UserMessageContent.tsx";
import { ActionsOnHover } from "./ActionsOnHover.tsx";
import { EditInput } from "./EditInput.tsx";
import { MessageActions } from "./MessageActions.tsx";
import { RoutingChip } from "./RoutingChip.tsx";
import { deleteFromTurn, imagesOf, resend, unansweredEdits } from "./turnCommands.ts";

interface UserBubbleProps {
  message: ChatUserMessage;
  /** The message's turn is running, so the user can neither edit nor delete it now. */
  isActive: boolean;
}

export function UserBubble({ message, isActive }: UserBubbleProps) {
  const { t } = useI18n();
  const { conversationId } = useChatScope();
  const [edited, setEdited] = useState(() => unansweredEdits.get(message.id));
  const agentName = message.delegateAgent?.name;
  const skillName = message.skill?.name;
  const wholeText = textOf(message);

  if (edited !== undefined && conversationId) {
    return (
      <EditInput
        initialContent={edited}
        agentName={agentName}
        skillName={skillName}
        onChange={(text) => unansweredEdits.set(message.id, text)}
        onSave={(text) => resend(conversationId, message, text)}
        onCancel={() => {
          unansweredEdits.delete(message.id);
          setEdited(undefined);
        }}
      />
    );
  }

  const { text: words, paths } = splitAttachmentMarkers(wholeText);
  const { text: written, citations } = splitCitations(ownWords(words));
  const text = written === MAIL_ORDER ? t.chat.mailOrder : written;
  const canChange = conversationId !== undefined && !isActive;
  return (
    <ActionsOnHover
      className="user-column"
      actions={() => (
        <MessageActions
          message={message}
          text={text}
          onEdit={canChange ? () => setEdited(wholeText) : undefined}
          onDelete={canChange ? () => deleteFromTurn(conversationId, message) : undefined}
        />
      )}
    >
      <UserAttachments message={message} paths={paths} />
      {(text || skillName || agentName) && (
        <div className="user-bubble">
          <RoutingChip agentName={agentName} skillName={skillName} />
          <CitationChips citations={citations} />
          {text && <UserMessageContent content={text} fileName={`message-${message.id}.txt`} />}
        </div>
      )}
    </ActionsOnHover>
  );
}

function UserAttachments({ message, paths }: { message: ChatUserMessage; paths: string[] }) {
  const images = imagesOf(message);
  if (images.length + paths.length === 0) return null;
  // Each `key` is only the position: the user may attach the same file twice, and the attachments of a sent message
  // never change.
  return (
    <div className="flex flex-wrap items-end justify-end gap-2">
      {images.map((image, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: see above
        <UserImageThumbnail key={place} image={image} />
      ))}
      {paths.map((path, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: see above
        <UserAttachmentChip key={place} path={path} />
      ))}
    </div>
  );
}
