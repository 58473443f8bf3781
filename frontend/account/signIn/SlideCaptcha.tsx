/*
 * Shows the puzzle page in a frame and turns the messages it posts into callbacks, a height and a
 * status. The status starts as "loading" and follows the messages. It decides whether the puzzle
 * is visible and whether an error with a retry button stands below. The token of a solved puzzle
 * goes to `onVerified`, and the parent decides what happens next.
 */
import { CircleAlert } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { CAPTCHA_FRAME_PATH, type CaptchaMessage } from "../../../shared/api/account.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { textOf } from "../../../shared/looseValues.ts";
import { getApiBase } from "../../shell/api/localApi.ts";
import { classNames } from "../../shell/classNames.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { authErrorTexts } from "../../shell/i18n/texts/authErrors.ts";
import { loginTexts } from "../../shell/i18n/texts/login.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Waiting } from "../Waiting.tsx";

const log = createLogger("SlideCaptcha");

/**
 * In pixels. A frame that asks for 600 gets 420, one that asks for 300 gets 300.
 */
const MAX_HEIGHT = 420;

/**
 * "failed" keeps the puzzle visible above the error. "load-failed" and "unavailable" hide it, so
 * that the error stands alone.
 */
type Status = "loading" | "ready" | "failed" | "load-failed" | "unavailable";

interface SlideCaptchaProps {
  onVerified: (captchaToken: string) => void;
  /** Called when the user closes the puzzle with its own close button. */
  onClose: () => void;
}

/** The account service's slider puzzle. Its scripts run in a frame, where they cannot reach the page or its API. */
export function SlideCaptcha({ onVerified, onClose }: SlideCaptchaProps) {
  const { t } = useI18n();
  const texts = useTexts(loginTexts).captcha;
  const { captchaSdkUnavailable } = useTexts(authErrorTexts);
  const [status, setStatus] = useState<Status>("loading");
  // The key of the frame: a new number makes React replace the element, which loads the puzzle
  // page from the start.
  const [attempt, setAttempt] = useState(0);
  // 0 until the frame reports a size; no height is set on the frame then.
  const [height, setHeight] = useState(0);
  const frame = useRef<HTMLIFrameElement>(null);

  // As an effect event this sees the current `onVerified` and `onClose`, although the listener is
  // registered just once.
  const onMessage = useEffectEvent(({ source, data }: MessageEvent) => {
    // Messages are checked by their window, since the origin of a sandboxed frame is always "null".
    if (source !== frame.current?.contentWindow || !isRecord(data)) return;
    // The cast checks nothing at run time, so the fields are converted where they are used: a
    // missing token goes through `textOf`, and a height that is no number becomes 0.
    const message = data as CaptchaMessage;
    if (message.event === "solved") onVerified(textOf(message.token));
    else if (message.event === "closed") onClose();
    else if (message.event === "resized") setHeight(Math.min(MAX_HEIGHT, Number(message.height) || 0));
    else if (message.event === "ready" || message.event === "failed") setStatus(message.event);
    else if (message.event === "load-failed" || message.event === "unavailable") {
      log.error("初始化失败:", message.event);
      setStatus(message.event);
    }
  });
  useEffect(() => {
    window.addEventListener("message", onMessage);
    return () => window.removeEventListener("message", onMessage);
  }, []);

  const retry = () => {
    // `height` is not reset, so the new frame keeps the last size until it reports its own.
    setAttempt(attempt + 1);
    setStatus("loading");
  };
  // "loading" and "ready" have no entry, and so show no error.
  const errors: Partial<Record<Status, string>> = {
    failed: texts.failedRetry,
    "load-failed": texts.loadFailed,
    unavailable: captchaSdkUnavailable,
  };
  const hasPuzzle = status === "ready" || status === "failed";
  return (
    <div className="relative flex min-h-40 flex-col justify-center">
      <iframe
        key={attempt}
        ref={frame}
        title={texts.title}
        sandbox="allow-scripts"
        src={getApiBase() + CAPTCHA_FRAME_PATH}
        // The puzzle is drawn for a white background. While it loads, the frame is transparent but not hidden, because
        // the puzzle measures itself.
        className={classNames(
          "w-full rounded-row bg-[#fff] scheme-light",
          !hasPuzzle && "pointer-events-none absolute opacity-0",
        )}
        style={{ height: height || undefined }}
      />
      {status === "loading" && <Waiting text={texts.loading} />}
      {errors[status] && (
        <p role="alert" className="mt-2 flex items-center justify-center gap-1.5 text-danger text-list">
          <CircleAlert size={15} className="shrink-0" />
          {errors[status]}
          <Button variant="outline" size="sm" className="ml-1" onClick={retry}>
            {t.common.retry}
          </Button>
        </p>
      )}
    </div>
  );
}
