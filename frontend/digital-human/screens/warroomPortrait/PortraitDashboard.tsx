/*
 * Presents an agent's task on an upright screen: clock, speaker's photo, a status row and, below
 * it, the task itself. PortraitDashboard obtains the presenter, and Dashboard reads the
 * conversation from the chat store and a problem from the presenter's own store. From these it
 * picks the refusal, the task or the example cards. Task derives the heading, steps and result
 * from the messages at each render and keeps no state of its own, while Ending explains an answer
 * that was stopped or is incomplete.
 */
import { CircleAlert, CircleStop } from "lucide-react";
import { useStore } from "zustand";
import type { ChatAssistantMessage, ChatConversation } from "../../../../shared/conversation.ts";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { textOf, withoutExplanation } from "../../../conversations/messages/loadedMessages.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { marlunTexts } from "../../../shell/i18n/texts/marlun.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import { failedLines } from "../../answers/failedLines.ts";
import { withoutUnfinishedPage } from "../../answers/resultPage.ts";
import type { MarlunInstance } from "../../avatar/MarlunInstance.ts";
import { collectFinalText, lastAnswerOf } from "../../broadcast/runLog.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import type { PresenterOptions, TaskPresenter } from "../../requests/TaskPresenter.ts";
import { usePresenter } from "../../requests/usePresenter.ts";
import { Control } from "../shared/Controls.tsx";
import { StatusLine } from "../shared/StatusLine.tsx";
import { RefusedTask } from "../shared/Trouble.tsx";
import { boardSteps } from "./boardSteps.ts";
import { CameraAvatar } from "./CameraAvatar.tsx";
import { ensureWarRoomPortraitProject } from "./ensureWarRoomPortraitProject.ts";
import { HomeCards } from "./HomeCards.tsx";
import { MonthDayClock } from "./MonthDayClock.tsx";
import { Result } from "./Result.tsx";
import { StepBoard } from "./StepBoard.tsx";
import { useLiveTranscript } from "./useLiveTranscript.ts";
import { VoiceRibbon } from "./VoiceRibbon.tsx";
import { WorkInProgress } from "./WorkInProgress.tsx";
import { writeNews } from "./writeNews.ts";

const PRESENTING: Partial<PresenterOptions> = {
  takesEverything: true,
  finishesSpeaking: true,
  findPlace: async () => {
    const projectId = await ensureWarRoomPortraitProject();
    // Without a project id the key is left out altogether instead of being set to undefined.
    return { workspacePath: null, ...(projectId && { projectId }) };
  },
  broadcast: {
    writeProgress: writeNews,
    dropsWaitingAtEnd: true,
    remembersEveryLine: true,
    texts: (language) => {
      // The presenter expects the name heartbeatIdle, so heartbeatGeneric is passed under that
      // name and the other texts go through unchanged. The spread comes last: a heartbeatIdle
      // among the texts themselves would win.
      const { heartbeatGeneric, ...texts } = warroomTexts[language].broadcast;
      return { heartbeatIdle: heartbeatGeneric, ...texts };
    },
  },
};

interface PortraitDashboardProps extends Pick<MainViewProps, "product" | "config" | "conversationId"> {
  avatar: MarlunInstance;
}

export function PortraitDashboard(presented: PortraitDashboardProps) {
  const { avatar } = presented;
  // The props are spread last, so they override a fixed option of the same name. Dashboard is
  // mounted only once there is a presenter, because its hooks read from it unconditionally.
  const presenter = usePresenter({ ...PRESENTING, ...presented });
  return presenter && <Dashboard avatar={avatar} presenter={presenter} />;
}

function Dashboard({ avatar, presenter }: { avatar: MarlunInstance; presenter: TaskPresenter }) {
  // The selector ignores the store's state and reads the presenter's current conversation. It runs
  // again when the chat store changes or this component renders, so a change of current alone does
  // not redraw the screen.
  const conversation = useChatStore(() => presenter.conversation.current);
  const problem = useStore(presenter.store, (state) => state.problem);
  const isRunning = conversation?.status === "running";
  // The transcript takes the place of the status line while it has text. isSpeaking separately
  // controls the ribbon and the photo's border, so either can show without the other.
  const { isSpeaking, text } = useLiveTranscript(avatar, presenter, isRunning);
  const { dashboard: texts } = useTexts(warroomTexts);
  return (
    <>
      <MonthDayClock />
      <CameraAvatar avatar={avatar} isActive={isSpeaking} />
      <div className="pointer-events-auto absolute inset-x-12 top-[800px] bottom-12 flex flex-col gap-6">
        <div className="flex min-h-28 shrink-0 items-center gap-6 rounded-[28px] border border-border bg-card px-8 py-5">
          {isSpeaking && <VoiceRibbon />}
          <div className="min-w-0 flex-1">
            {text ? (
              <p className="line-clamp-3 text-[28px]">{text}</p>
            ) : (
              <StatusLine presenter={presenter} isRunning={isRunning} idleText={texts.welcome} />
            )}
          </div>
          {isRunning && <InterruptButton presenter={presenter} />}
        </div>
        {problem ? (
          <RefusedTask presenter={presenter} />
        ) : conversation?.messages.length ? (
          <Task conversation={conversation} />
        ) : (
          <HomeCards />
        )}
      </div>
    </>
  );
}

function InterruptButton({ presenter }: { presenter: TaskPresenter }) {
  const { chat: texts } = useTexts(marlunTexts);
  return (
    <Control title={texts.interruptTitle} className="shrink-0 px-6" onClick={() => presenter.interrupt()}>
      <CircleStop size={26} />
      {texts.interrupt}
    </Control>
  );
}

/**
 * The step board appears while the agent runs or when there is a result, so a task that ended with
 * nothing to show leaves only its heading and Ending. Result is keyed by the answer's id: another
 * answer mounts it anew and takes over no state from the one before.
 */
function Task({ conversation }: { conversation: ChatConversation }) {
  const { messages, status } = conversation;
  // Messages whose id starts with "steer-" are passed over. If the user's messages have the ids
  // "a" and "steer-1", the heading still shows "a".
  const request = messages.findLast(({ role, id }) => role === "user" && !id.startsWith("steer-"));
  const answer = lastAnswerOf(conversation);
  const isRunning = status === "running";
  // Stays empty during the run, so a half-written answer is never passed on as a result;
  // WorkInProgress covers that time.
  const written = isRunning || !answer ? "" : withoutExplanation(collectFinalText(answer), answer);
  // Ending compares this with the text before the call: any difference means that something was
  // removed, and the answer counts as cut off.
  const result = withoutUnfinishedPage(written);
  const steps = answer ? boardSteps(answer, result !== "") : [];
  return (
    <>
      {request && (
        <h1 className="line-clamp-2 shrink-0 px-2 font-semibold text-[34px] leading-snug">
          {textOf(request)}
        </h1>
      )}
      {steps.length > 0 && (isRunning || result) && <StepBoard steps={steps} />}
      {isRunning && answer && <WorkInProgress answer={answer} />}
      {!isRunning && answer && <Ending answer={answer} isCutOff={result !== written} />}
      {result && <Result key={answer?.id} answer={result} />}
    </>
  );
}

/** Says why the result is missing or incomplete, and what the agent has not done. */
function Ending({ answer, isCutOff }: { answer: ChatAssistantMessage; isCutOff: boolean }) {
  const { dashboard: texts } = useTexts(warroomTexts);
  const { reason, explanation } = answer.termination ?? {};
  // A stop by the user comes first, even if there is an explanation. Otherwise the explanation is
  // preferred to the general notice about a cut-off answer.
  const ending = reason === "user_stop" ? texts.stopped : explanation || (isCutOff ? texts.cutOff : "");
  // Empty parts are removed before joining, so failed lines without an ending do not start with a
  // blank line. An answer with neither shows nothing at all. The line breaks are visible only
  // because of whitespace-pre-line below.
  const text = [ending, ...failedLines(answer)].filter(Boolean).join("\n");
  if (!text) return null;
  const Icon = reason === "user_stop" ? CircleStop : CircleAlert;
  return (
    <p role="status" className="flex shrink-0 gap-4 whitespace-pre-line px-2 text-[28px] text-warning">
      <Icon size={32} className="mt-1 shrink-0" />
      {text}
    </p>
  );
}
