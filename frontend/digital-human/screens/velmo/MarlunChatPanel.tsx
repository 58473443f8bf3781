/*
 * Connects an avatar's conversation to the panel beside it. The outer component creates the
 * presenter and holds the state of the details dialog, which both a click and spoken words can
 * change. The inner one shows a status line until there is a message or a problem, then the whole
 * panel, and tells the parent about the change.
 */
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { classNames } from "../../../shell/classNames.ts";
import type { MarlunInstance } from "../../avatar/MarlunInstance.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";
import { usePresenter } from "../../requests/usePresenter.ts";
import { withoutCloseWords } from "../../requests/utterances.ts";
import { Controls } from "./Controls.tsx";
import { CurrentTurn } from "./CurrentTurn.tsx";
import { StatusLine } from "./StatusLine.tsx";
import { TaskDetails } from "./TaskDetails.tsx";

interface MarlunChatPanelProps extends Pick<MainViewProps, "product" | "config" | "conversationId"> {
  avatar: MarlunInstance;
  isUpright: boolean;
  /** Whether there is something to show beside the figure. */
  onTurn: (hasTurn: boolean) => void;
}

export function MarlunChatPanel({ isUpright, onTurn, ...options }: MarlunChatPanelProps) {
  const [showsDetails, setShowsDetails] = useState(false);
  const presenter = usePresenter({
    ...options,
    // True marks the words as handled, false leaves them to the presenter. While the details are
    // closed, close words have no special meaning and are left to it as well.
    onUtterance(text) {
      const rest = showsDetails ? withoutCloseWords(text) : undefined;
      if (rest === undefined) return false;
      setShowsDetails(false);
      // `presenter` is read when someone speaks, long after this object was built, so the callback
      // may refer to the result of the call that it is passed to.
      if (rest) presenter?.hear(rest);
      return true;
    },
  });
  return (
    presenter && (
      <Panel
        presenter={presenter}
        isUpright={isUpright}
        onTurn={onTurn}
        showsDetails={showsDetails}
        onDetails={setShowsDetails}
      />
    )
  );
}

interface PanelProps extends Pick<MarlunChatPanelProps, "isUpright" | "onTurn"> {
  presenter: TaskPresenter;
  showsDetails: boolean;
  onDetails: (show: boolean) => void;
}

function Panel({ presenter, isUpright, onTurn, showsDetails, onDetails }: PanelProps) {
  // The conversation is looked up through the presenter at each change of the chat store, so the
  // panel follows when the presenter moves to another conversation.
  const conversation = useChatStore(() => presenter.conversation.current);
  const problem = useStore(presenter.store, (state) => state.problem);
  const messages = conversation?.messages ?? [];
  // The problem counts as well, since a request can fail before it has produced a message.
  const hasTurn = messages.length > 0 || problem !== "";
  // The parent's state is set in an effect, because a component must not update another one while
  // it renders.
  useEffect(() => onTurn(hasTurn), [hasTurn, onTurn]);
  if (!hasTurn) {
    return (
      <StatusLine
        presenter={presenter}
        isRunning={false}
        className={classNames(
          "absolute rounded-[28px] border border-border bg-card/92 px-8 py-5",
          isUpright ? "inset-x-24 bottom-24" : "bottom-16 left-12 w-[440px]",
        )}
      />
    );
  }
  return (
    <section
      className={classNames(
        "pointer-events-auto absolute flex flex-col rounded-[28px] border border-border bg-card/92",
        isUpright ? "inset-x-12 top-[810px] bottom-12" : "inset-y-12 right-12 w-[770px]",
      )}
    >
      <CurrentTurn messages={messages} problem={problem} />
      <footer className="space-y-5 border-border border-t px-8 py-6">
        <StatusLine presenter={presenter} isRunning={conversation?.status === "running"} />
        <Controls presenter={presenter} onDetails={() => onDetails(true)} />
      </footer>
      <TaskDetails open={showsDetails} onClose={() => onDetails(false)} messages={messages} />
    </section>
  );
}
