import { type ReactNode, useEffect, useRef, useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import "./avatar.css";
import type { MarlunInstance } from "./MarlunInstance.ts";
import { type StageSize, useStageScale } from "./useStageScale.ts";

const log = createLogger("AvatarStage");

interface AvatarStageProps {
  avatar: MarlunInstance | undefined;
  size: StageSize;
  /** Laid over the avatar, in the stage's own pixels. What takes the pointer needs the class `pointer-events-auto`. */
  children?: ReactNode;
}

/** The avatar on a stage of fixed size, which is scaled as a whole to fit into the available room. */
export function AvatarStage({ avatar, size, children }: AvatarStageProps) {
  const { view } = useTexts(marlunTexts);
  const parent = useRef<HTMLDivElement>(null);
  const top = useRef<HTMLDivElement>(null);
  const bottom = useRef<HTMLDivElement>(null);
  const scale = useStageScale(parent, size);
  const [state, setState] = useState<"connecting" | "ready" | { problem: string }>("connecting");
  useEffect(() => {
    if (!avatar || !top.current || !bottom.current) return;
    setState("connecting");
    avatar.mount(top.current, bottom.current).then(
      () => avatar.isReady() && setState("ready"),
      (error: Error) => {
        if (avatar.isDestroyed()) return;
        log.error("The figure could not be connected", error);
        setState({ problem: error.message });
      },
    );
  }, [avatar]);
  return (
    // Not `overflow-hidden`: when something outside the visible area gets the keyboard focus, the browser would scroll
    // there, and nobody could scroll back.
    <div ref={parent} className="grid size-full place-items-center overflow-clip">
      <div
        className="relative overflow-clip"
        style={{ width: Math.floor(size.width * scale), height: Math.floor(size.height * scale) }}
      >
        <div ref={bottom} id="marlun-bottom" className="absolute inset-0" />
        <div
          ref={top}
          id="marlun-top"
          data-hides-chat={avatar?.productId === "warroom" || undefined}
          className="absolute inset-0"
        />
        <div
          className="pointer-events-none absolute top-0 left-0 origin-top-left"
          style={{ ...size, transform: `scale(${scale})` }}
        >
          {state !== "ready" && (
            <p
              role="status"
              className="absolute inset-x-0 top-1/2 mx-auto w-fit max-w-[80%] rounded-dialog bg-scrim px-8 py-5 text-center text-[28px] text-primary"
            >
              {state === "connecting" ? view.loading : state.problem}
            </p>
          )}
          {children}
        </div>
      </div>
    </div>
  );
}
