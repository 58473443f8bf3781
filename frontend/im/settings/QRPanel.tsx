import {
  CircleCheck,
  CircleX,
  LoaderCircle,
  QrCode,
  RefreshCw,
  Smartphone,
  TriangleAlert,
} from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { useNow } from "../../shell/useNow.ts";
import { QRCodeImage } from "./QRCodeImage.tsx";
import { type QRLogin, type QRLoginState, runQRLogin } from "./qrLogins.ts";

interface QRPanelProps<Credentials> {
  login: QRLogin<Credentials>;
  onCompleted: (credentials: Credentials) => unknown;
  /** What the QR code is for, as screen readers say it. */
  alt: string;
  texts: { hint: string; waiting: string };
  /** Shows the QR code without another click, because the user has opened the panel for it. */
  startsAtOnce?: boolean;
}

/**
 * Lets the user bind an account by scanning a QR code. The box for the code has the same size in every phase, so that
 * the page does not jump.
 */
export function QRPanel<Credentials>({
  login,
  onCompleted,
  alt,
  texts: own,
  startsAtOnce,
}: QRPanelProps<Credentials>) {
  const texts = useTexts(imChannelSettingsTexts);
  const [state, setState] = useState<QRLoginState>({ phase: "idle" });
  const current = useRef<AbortController>(undefined);
  const start = () => {
    current.current?.abort();
    const run = new AbortController();
    current.current = run;
    void runQRLogin(login, setState, run.signal, onCompleted);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it opens and closes
  useEffect(() => {
    if (startsAtOnce) start();
    return () => current.current?.abort();
  }, []);
  const plainTexts = {
    idle: own.hint,
    loading: texts.feishuGenerating,
    waiting: own.waiting,
    scanned: texts.wechatScanned,
    redirecting: texts.wechatRedirecting,
    verification: texts.wechatVerification,
    completed: texts.feishuSuccess,
    denied: texts.feishuDenied,
    expired: texts.feishuExpired,
  };
  const hasEnded = ["denied", "expired", "error"].includes(state.phase);
  return (
    <div className="flex items-center gap-5">
      <div className="grid size-44 shrink-0 place-items-center rounded-card border border-border bg-[#fff] p-2 text-[#656a73]">
        <BoxContent state={state} alt={alt} />
      </div>
      <div className="min-w-0 flex-1 space-y-2.5">
        <p role="status" className="break-words text-body">
          {state.phase === "error" ? state.text : plainTexts[state.phase]}
        </p>
        {state.phase === "waiting" && (
          <div className="space-y-1 text-muted text-note">
            <p className="flex items-center gap-1.5">
              <LoaderCircle size={13} className="animate-spin" />
              {texts.feishuWaitingConfirm}
            </p>
            <Countdown until={state.expiresAt} />
          </div>
        )}
        {state.phase === "verification" && <VerifyCode state={state} />}
        {state.phase === "idle" && (
          <Button onClick={start}>
            <QrCode size={15} />
            {texts.feishuScanQR}
          </Button>
        )}
        {hasEnded && (
          <Button variant="outline" onClick={start}>
            <RefreshCw size={15} />
            {texts.feishuRetry}
          </Button>
        )}
      </div>
    </div>
  );
}

function BoxContent({ state, alt }: { state: QRLoginState; alt: string }): ReactNode {
  switch (state.phase) {
    case "waiting":
      return <QRCodeImage payload={state.code} alt={alt} />;
    case "scanned":
    case "redirecting":
      return <QRCodeImage payload={state.code} alt={alt} isDimmed />;
    case "loading":
      return <LoaderCircle size={28} className="animate-spin" />;
    case "completed":
      return <CircleCheck size={40} className="text-[#18794e]" />;
    case "denied":
      return <CircleX size={40} className="text-[#c62f2f]" />;
    case "expired":
    case "error":
      return <TriangleAlert size={40} className="text-[#9a5b00]" />;
    case "verification":
      return <Smartphone size={56} strokeWidth={1} />;
    default:
      return <QrCode size={64} strokeWidth={1} />;
  }
}

function Countdown({ until }: { until: number }) {
  const texts = useTexts(imChannelSettingsTexts);
  const { format } = useI18n();
  const secs = Math.max(Math.ceil((until - useNow(1000)) / 1000), 0);
  return <p className="tabular-nums">{format(texts.feishuExpireIn, { secs })}</p>;
}

function VerifyCode({ state }: { state: Extract<QRLoginState, { phase: "verification" }> }) {
  const { t } = useI18n();
  const texts = useTexts(imChannelSettingsTexts);
  const [code, setCode] = useState("");
  const submit = () => {
    if (code.trim()) state.submit(code);
  };
  // Not a `<form>`, because the panel may stand inside one, and forms can't be nested.
  return (
    <div className="space-y-1.5">
      <div className="flex items-center gap-2">
        <Input
          autoFocus
          autoComplete="off"
          inputMode="numeric"
          aria-label={texts.wechatVerifyCode}
          className="w-36 font-mono tracking-widest"
          value={code}
          onChange={({ target }) => setCode(target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter") return;
            event.preventDefault();
            submit();
          }}
        />
        <Button disabled={!code.trim()} onClick={submit}>
          {t.common.confirm}
        </Button>
      </div>
      {state.wasRefused && <p className="text-danger text-note">{texts.wechatVerificationWrong}</p>}
    </div>
  );
}
