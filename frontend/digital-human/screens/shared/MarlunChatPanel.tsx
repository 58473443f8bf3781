/*
 * Runs the conversation of one avatar and draws it for visitors. `MarlunChatPanel` creates the
 * presenter and owns whether the details are open, since spoken words can close them. `Panel`
 * reads the messages from the chat store and the problem from the presenter's store, and chooses
 * between a small status box and the full panel. It reports that choice to the parent, which
 * arranges the stage by it.
 */
import { type ReactNode, useEffect, useState } from "react";
import { useStore } from "zustand";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { classNames } from "../../../shell/classNames.ts";
import { ForVisitors } from "../../answers/ForVisitors.ts";
import type { MarlunInstance } from "../../avatar/MarlunInstance.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import type { PresenterOptions, TaskPresenter } from "../../requests/TaskPresenter.ts";
import { usePresenter } from "../../requests/usePresenter.ts";
import { withoutCloseWords } from "../../requests/utterances.ts";
import { Controls } from "./Controls.tsx";
import { CurrentTurn } from "./CurrentTurn.tsx";
import { ListeningSwitch } from "./ListeningSwitch.tsx";
import { StatusLine } from "./StatusLine.tsx";
import { TaskDetails } from "./TaskDetails.tsx";

export interface PanelVariant {
  /** How requests are understood and run, and how the avatar reports on them. */
  presenting?: Omit<PresenterOptions, "avatar" | "clock" | "product" | "config" | "conversationId">;
  /** Reduces an answer to what is meant to be read. If missing, all of it is shown. */
  shownText?: (text: string) => string;
  /** Shows a switch with which visitors decide whether the avatar listens. */
  hasListeningSwitch?: boolean;
}

interface MarlunChatPanelProps
  extends Pick<MainViewProps, "product" | "config" | "conversationId">,
    PanelVariant {
  avatar: MarlunInstance;
  isUpright: boolean;
  /** Called with whether there is a request or an answer to show beside the avatar. */
  onTurn: (hasTurn: boolean) => void;
}

export function MarlunChatPanel({
  presenting,
  isUpright,
  onTurn,
  shownText,
  hasListeningSwitch = false,
  ...options
}: MarlunChatPanelProps) {
  const [showsDetails, setShowsDetails] = useState(false);
  const presenter = usePresenter({
    ...options,
    ...presenting,
    isForVisitors: true,
    // Returning true means that the words are used up. The variant's own handler comes first, and
    // what it takes can't close the details. Close words count only while the details are open.
    onUtterance(text) {
      if (presenting?.onUtterance?.(text)) return true;
      const rest = showsDetails ? withoutCloseWords(text) : undefined;
      if (rest === undefined) return false;
      setShowsDetails(false);
      // Words left over beside the close words are passed on as a request. An empty rest just
      // closes the dialog.
      if (rest) presenter?.hear(rest);
      return true;
    },
  });
  return (
    presenter && (
      <ForVisitors value={true}>
        <Panel
          presenter={presenter}
          isUpright={isUpright}
          onTurn={onTurn}
          shownText={shownText}
          listeningSwitch={hasListeningSwitch && <ListeningSwitch avatar={options.avatar} />}
          showsDetails={showsDetails}
          onDetails={setShowsDetails}
        />
      </ForVisitors>
    )
  );
}

interface PanelProps extends Pick<MarlunChatPanelProps, "isUpright" | "onTurn"> {
  /**
   * The key is required although its value may be undefined, so a caller can't forget to pass it
   * on.
   */
  shownText: PanelVariant["shownText"];
  listeningSwitch: ReactNode;
  presenter: TaskPresenter;
  showsDetails: boolean;
  onDetails: (show: boolean) => void;
}

function Panel({
  presenter,
  isUpright,
  onTurn,
  shownText,
  listeningSwitch,
  showsDetails,
  onDetails,
}: PanelProps) {
  // The selector ignores the store's state and asks the presenter for its conversation. The
  // subscription is still needed, because it makes the selector run again when the chat store
  // changes.
  const conversation = useChatStore(() => presenter.conversation.current);
  const problem = useStore(presenter.store, (state) => state.problem);
  const messages = conversation?.messages ?? [];
  // A request that was refused before any message existed leaves only a problem, which also needs
  // the full panel.
  const hasTurn = messages.length > 0 || problem !== "";
  useEffect(() => onTurn(hasTurn), [hasTurn, onTurn]);
  // `ListeningSwitch` may render nothing, and so may `StatusLine`. `empty:hidden` then hides the
  // box, which would otherwise stay as an empty frame. The element in `listeningSwitch` is truthy
  // even then, so the status line leaves out the microphone in that case too.
  if (!hasTurn) {
    return (
      <div
        className={classNames(
          "absolute space-y-5 rounded-[28px] border border-border bg-card/92 px-8 py-5 empty:hidden",
          isUpright ? "inset-x-24 bottom-24" : "bottom-16 left-12 w-[480px]",
        )}
      >
        <StatusLine presenter={presenter} isRunning={false} hidesMicrophone={Boolean(listeningSwitch)} />
        {listeningSwitch}
      </div>
    );
  }
  return (
    <section
      className={classNames(
        "pointer-events-auto absolute flex flex-col rounded-[28px] border border-border bg-card/92",
        isUpright ? "inset-x-12 top-[810px] bottom-12" : "inset-y-12 right-12 w-[770px]",
      )}
    >
      <CurrentTurn presenter={presenter} messages={messages} shownText={shownText} />
      <footer className="space-y-5 border-border border-t px-8 py-6">
        <StatusLine
          presenter={presenter}
          isRunning={conversation?.status === "running"}
          hidesMicrophone={Boolean(listeningSwitch)}
        />
        {listeningSwitch}
        <Controls presenter={presenter} onDetails={() => onDetails(true)} />
      </footer>
      <TaskDetails
        open={showsDetails}
        onClose={() => onDetails(false)}
        messages={messages}
        shownText={shownText}
      />
    </section>
  );
}
