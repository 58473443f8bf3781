import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from "react";
import { EndFollower, type EndFollowerElements, type ScrollState } from "./EndFollower.ts";

interface AutoScroll extends ScrollState {
  containerRef: RefObject<HTMLDivElement | null>;
  contentRef: RefObject<HTMLDivElement | null>;
  overlayRef: RefObject<HTMLDivElement | null>;
  scrollToBottom: () => void;
  leaveEnd: () => void;
  /** Holds the list at its end while a message is being sent. Returns the function that lets it go. */
  pinToBottomForSubmission: () => () => void;
}

/** The scrolling of the message list, whose view has to give these refs to its elements. */
export function useAutoScroll(): AutoScroll {
  const containerRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const overlayRef = useRef<HTMLDivElement>(null);
  const follower = useRef<EndFollower>(undefined);
  const [state, setState] = useState<ScrollState>({ isAtBottom: true, hasOverflow: false });
  useLayoutEffect(() => {
    const elements = {
      container: containerRef.current,
      content: contentRef.current,
      overlay: overlayRef.current,
    } as EndFollowerElements;
    follower.current = new EndFollower(elements, setState);
    return () => follower.current?.stop();
  }, []);
  const scrollToBottom = useCallback(() => follower.current?.scrollToBottom(), []);
  const leaveEnd = useCallback(() => follower.current?.leaveEnd(), []);
  const pinToBottomForSubmission = useCallback(() => follower.current?.pin() ?? (() => {}), []);
  return {
    ...state,
    containerRef,
    contentRef,
    overlayRef,
    scrollToBottom,
    leaveEnd,
    pinToBottomForSubmission,
  };
}
