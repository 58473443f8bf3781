/*
 * Builds the war room: a movable panel with the conversation, a line with the avatar's current
 * words, and a choice of next steps. `WarRoomDashboard` joins the presenter with `useNextSteps`:
 * the presenter's broadcast offers the steps, and a click or spoken words choose one, whose label
 * is then executed as a request. Typed text takes the path from `TextBox` through `Panel` to
 * `presenter.hear`. Each part subscribes to the stores it needs, so a new spoken line redraws just
 * `SpokenLine`.
 */
import { GripHorizontal, SendHorizontal } from "lucide-react";
import { type FormEvent, type ReactNode, useState } from "react";
import { useStore } from "zustand";
import type { Rectangle } from "../../../../shared/Rectangle.ts";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { classNames } from "../../../shell/classNames.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import type { MarlunInstance } from "../../avatar/MarlunInstance.ts";
import type { StageSize } from "../../avatar/useStageScale.ts";
import type { NextStepOption } from "../../broadcast/summaries/nextSteps.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";
import { usePresenter } from "../../requests/usePresenter.ts";
import { withoutCloseWords } from "../../requests/utterances.ts";
import { Controls } from "../shared/Controls.tsx";
import { CurrentTurn } from "../shared/CurrentTurn.tsx";
import { StatusLine } from "../shared/StatusLine.tsx";
import { TaskDetails } from "../shared/TaskDetails.tsx";
import { NextSteps } from "./NextSteps.tsx";
import { EDGES, type Edge, useDragResize } from "./useDragResize.ts";
import { useNextSteps } from "./useNextSteps.ts";

interface WarRoomDashboardProps extends Pick<MainViewProps, "product" | "config" | "conversationId"> {
  avatar: MarlunInstance;
  stage: StageSize;
  isUpright: boolean;
}

export function WarRoomDashboard({ stage, isUpright, ...presented }: WarRoomDashboardProps) {
  const [showsDetails, setShowsDetails] = useState(false);
  // `choose` is a function declaration below the return, so it can be passed before its place in
  // the text. It uses `presenter`, which is assigned after this line, so it must not be called
  // during this call.
  const nextSteps = useNextSteps(choose);
  const presenter = usePresenter({
    ...presented,
    broadcast: {
      dropsWaitingAtEnd: true,
      onNextSteps: nextSteps.offer,
      // Takes the language as an argument, so the texts can be had in another language than the
      // one the screen uses.
      texts: (language) => {
        const { heartbeatGeneric, taskCompleted, taskFailed } = warroomTexts[language].broadcast;
        return { heartbeatIdle: heartbeatGeneric, taskCompleted, taskFailed };
      },
    },
    findTask: nextSteps.findTask,
    // Words go first to the open details, then to the next steps, and are left to the presenter if
    // neither takes them. With the details open, words without a close word can still choose a
    // step.
    onUtterance(text) {
      const rest = showsDetails ? withoutCloseWords(text) : undefined;
      // While a request is still being spoken, further words belong to it and do not choose a next step.
      if (rest === undefined) return !presenter?.isCollecting && nextSteps.hear(text);
      setShowsDetails(false);
      if (rest) presenter?.hear(rest);
      return true;
    },
  });
  if (!presenter) return null;
  // Built once and placed in one of two spots: above the spoken line on a wide stage, inside the
  // panel on an upright one. An empty list gives `false`, which renders nothing. Closing offers an
  // empty list, so it takes the same path as a new offer.
  const offer = nextSteps.options.length > 0 && (
    <NextSteps
      options={nextSteps.options}
      onChoose={choose}
      onClose={() => nextSteps.offer([])}
      className={isUpright ? "shrink-0 border-t px-8 py-5" : "rounded-[28px] border bg-card/92 px-6 py-5"}
    />
  );
  // The `key` on the panel changes with the orientation and mounts it anew. Otherwise the dragged
  // rectangle would stay as state and the other `initial` would have no effect. Unsent text in the
  // text box is lost with it.
  return (
    <>
      <div
        className={classNames(
          "absolute flex flex-col justify-end gap-5",
          // Placed so that the avatar's face stays visible.
          isUpright ? "inset-x-24 bottom-[1300px]" : "top-[480px] right-12 bottom-[130px] w-[700px]",
        )}
      >
        {!isUpright && offer}
        <SpokenLine presenter={presenter} />
      </div>
      <Panel
        key={String(isUpright)}
        stage={stage}
        initial={isUpright ? BELOW_FIGURE : BESIDE_FIGURE}
        presenter={presenter}
        showsDetails={showsDetails}
        onDetails={setShowsDetails}
      >
        {isUpright && offer}
      </Panel>
    </>
  );

  // Both a click and `useNextSteps` end here. The promise isn't awaited, and without a presenter
  // nothing happens.
  function choose({ label }: NextStepOption) {
    void presenter?.execute(label);
  }
}

/** Shows what the avatar is saying, for people who cannot hear it. */
function SpokenLine({ presenter }: { presenter: TaskPresenter }) {
  // Without a line the paragraph has no content, and `empty:hidden` removes its frame.
  const line = useStore(presenter.broadcast.store, (state) => state.line);
  return (
    <p
      role="status"
      className="shrink-0 rounded-[20px] bg-sunken/92 px-8 py-5 wrap-anywhere text-balance text-center text-[32px] leading-snug empty:hidden"
    >
      {line}
    </p>
  );
}

interface PanelProps {
  /**
   * Bounds and start of the rectangle that `useDragResize` manages; the panel itself only draws
   * the result.
   */
  stage: StageSize;
  initial: Rectangle;
  /** Shown between the answer and the controls. */
  children: ReactNode;
  presenter: TaskPresenter;
  showsDetails: boolean;
  onDetails: (show: boolean) => void;
}

function Panel({ stage, initial, children, presenter, showsDetails, onDetails }: PanelProps) {
  const { dashboard: texts } = useTexts(warroomTexts);
  const conversation = useChatStore(() => presenter.conversation.current);
  const problem = useStore(presenter.store, (state) => state.problem);
  const { rect, startDrag, startResize } = useDragResize({ stage, initial });
  const messages = conversation?.messages ?? [];
  const isRunning = conversation?.status === "running";
  // The position is a transform from the stage's top left corner, so `x` and `y` must count from
  // there. `top-0 left-0` fixes that origin.
  const { x, y, width, height } = rect;
  return (
    <section
      aria-label={texts.title}
      style={{ width, height, transform: `translate(${x}px, ${y}px)` }}
      className="pointer-events-auto absolute top-0 left-0 flex flex-col rounded-[28px] border border-border bg-card/92"
    >
      <header
        onPointerDown={startDrag}
        className="flex shrink-0 cursor-move touch-none select-none items-center justify-between border-border border-b px-8 py-4"
      >
        <h1 className="font-semibold text-[28px]">{texts.title}</h1>
        <GripHorizontal size={30} className="text-muted" />
      </header>
      {messages.length > 0 || problem ? (
        <CurrentTurn presenter={presenter} messages={messages} opensAtWork />
      ) : (
        <Welcome />
      )}
      {children}
      <footer className="shrink-0 space-y-4 border-border border-t px-8 py-5">
        <StatusLine presenter={presenter} isRunning={isRunning} />
        <TextBox onText={(text, giveBack) => presenter.hear(text, giveBack)} />
        {messages.length > 0 && <Controls presenter={presenter} onDetails={() => onDetails(true)} />}
      </footer>
      {EDGES.map((edge) => (
        <div
          key={edge}
          onPointerDown={startResize(edge)}
          className={`absolute touch-none ${HANDLES[edge]}`}
        />
      ))}
      <TaskDetails open={showsDetails} onClose={() => onDetails(false)} messages={messages} />
    </section>
  );
}

/**
 * In pixels of the stage: the panel beside the figure reaches to x = 48 + 1060 = 1108 and y = 48 +
 * 984 = 1032. These constants may stand below the components because they are read while
 * rendering, after the module has loaded.
 */
const BESIDE_FIGURE: Rectangle = { x: 48, y: 48, width: 1060, height: 984 };
/**
 * Here the panel ends at x = 48 + 984 = 1032 and y = 800 + 1072 = 1872.
 */
const BELOW_FIGURE: Rectangle = { x: 48, y: 800, width: 984, height: 1072 };

/**
 * The handles reach past the border so that they are easier to grab. With Tailwind's default
 * spacing, a corner is 32 pixels wide and starts 8 outside, so it ends 24 inside, just where the
 * edge handles begin. Thus they don't overlap. The `Record` type demands an entry for each edge.
 */
const HANDLES: Record<Edge, string> = {
  n: "inset-x-6 -top-2 h-4 cursor-ns-resize",
  s: "inset-x-6 -bottom-2 h-4 cursor-ns-resize",
  e: "inset-y-6 -right-2 w-4 cursor-ew-resize",
  w: "inset-y-6 -left-2 w-4 cursor-ew-resize",
  ne: "-top-2 -right-2 size-8 cursor-nesw-resize",
  nw: "-top-2 -left-2 size-8 cursor-nwse-resize",
  se: "-right-2 -bottom-2 size-8 cursor-nwse-resize",
  sw: "-bottom-2 -left-2 size-8 cursor-nesw-resize",
};

function Welcome() {
  // The examples serve as their own keys, so no two of them may be equal in a language.
  const { dashboard: texts } = useTexts(warroomTexts);
  return (
    <div className="flex min-h-0 flex-1 flex-col justify-center gap-8 px-12">
      <p className="font-semibold text-[44px] leading-snug">{texts.welcome}</p>
      <ul className="space-y-5 text-[30px] text-secondary">
        {texts.examples.map((example) => (
          <li key={example} className="border-accent border-l-4 pl-6">
            {example}
          </li>
        ))}
      </ul>
    </div>
  );
}

/** The text box for requests. The avatar's own text box is hidden on this screen. */
function TextBox({ onText }: { onText: (text: string, giveBack: () => void) => void }) {
  const { dashboard: texts } = useTexts(warroomTexts);
  const [text, setText] = useState("");
  // Without `preventDefault` the browser would submit the form and load the page again.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The box is emptied before the text is handed over, so that a `giveBack` called at once isn't
    // overwritten.
    setText("");
    // Blank input is cleared but not sent. " show sales " is sent as "show sales", while
    // `giveBack` restores it with its spaces and replaces whatever has been typed since.
    if (text.trim()) onText(text.trim(), () => setText(text));
  };
  return (
    <form onSubmit={submit} className="flex items-center gap-4">
      <input
        value={text}
        onChange={(event) => setText(event.target.value)}
        aria-label={texts.typeTask}
        placeholder={texts.typeTask}
        className="h-16 min-w-0 flex-1 rounded-[16px] border border-border bg-sunken px-6 text-[26px] placeholder:text-muted"
      />
      <button
        type="submit"
        aria-label={texts.send}
        className="grid size-16 shrink-0 place-items-center rounded-[16px] bg-accent text-on-accent hover:bg-accent-hover"
      >
        <SendHorizontal size={28} />
      </button>
    </form>
  );
}
