import { useLayoutEffect, useRef } from "react";
import { useStore } from "zustand";
import type { ChatMessage } from "../../../../shared/conversation.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";
import { PresentedMessage } from "./PresentedMessage.tsx";
import { RefusedTask } from "./Trouble.tsx";

const MARGIN = 16;
const NEAR_END = 60;

interface CurrentTurnProps {
  presenter: TaskPresenter;
  messages: readonly ChatMessage[];
  shownText?: ((text: string) => string) | undefined;
  /** Shows the agent's steps while it works. */
  opensAtWork?: boolean | undefined;
}

/** Shows the last request and its answer, whose end stays in view while it is written, unless the reader scrolls up. */
export function CurrentTurn({ presenter, messages, shownText, opensAtWork }: CurrentTurnProps) {
  const isRefused = useStore(presenter.store, ({ problem }) => problem !== "");
  const area = useRef<HTMLDivElement>(null);
  const follows = useRef(true);
  const place = useRef(0);
  const start = messages.findLastIndex(({ role, id }) => role === "user" && !id.startsWith("steer-"));
  const turn = messages.slice(Math.max(0, start));
  const isStreaming = turn.at(-1)?.isStreaming ?? false;
  useLayoutEffect(() => {
    const element = area.current;
    const content = element?.firstElementChild;
    if (!element || !content) return;
    if (!isStreaming) {
      if (!follows.current) return;
      // A finished answer is shown from its beginning, above which there may be remarks that the agent made while it
      // worked.
      const answer = opensAtWork && [...content.querySelectorAll(".presented-markdown")].at(-1);
      element.scrollTop = answer ? distance(element, answer) - MARGIN : 0;
      return;
    }
    follows.current = true;
    const observer = new ResizeObserver(() => {
      if (follows.current) element.scrollTop = element.scrollHeight;
    });
    observer.observe(content);
    return () => observer.disconnect();
  }, [isStreaming, opensAtWork]);
  return (
    <div
      ref={area}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable with the keyboard.
      tabIndex={0}
      className="overlay-scroll min-h-0 flex-1 rounded-t-[28px] px-8 py-7"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        const isAtEnd = scrollHeight - scrollTop - clientHeight < NEAR_END;
        // The end may be out of view only because the answer has grown. But if `scrollTop` has become smaller, the
        // reader has scrolled up.
        follows.current = isAtEnd || (follows.current && scrollTop >= place.current);
        place.current = scrollTop;
      }}
    >
      <div className="space-y-7">
        {isRefused ? (
          <RefusedTask presenter={presenter} />
        ) : (
          turn.map((message) => (
            <PresentedMessage
              key={message.id}
              message={message}
              shownText={shownText}
              opensAtWork={opensAtWork}
            />
          ))
        )}
      </div>
    </div>
  );
}

/** How far an element is from the top of the scrolled content, in the pixels of the stage, which may be scaled. */
function distance(area: HTMLElement, part: Element): number {
  const { top, height } = area.getBoundingClientRect();
  return area.scrollTop + ((part.getBoundingClientRect().top - top) * area.offsetHeight) / height;
}
