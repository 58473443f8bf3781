import { CircleCheck, CircleX, Clock } from "lucide-react";
import { useState } from "react";
import { JOV_STATUS, type JovRecordPage, type JovSendRecord } from "../../../shared/api/jov.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { formatCount, formatRecordTime } from "./formatting.ts";
import { SendRecordDetail } from "./SendRecordDetail.tsx";

export function SendRecordList({ records }: { records: JovSendRecord[] }) {
  const texts = useTexts(cloudMailTexts).cloud;
  const [opened, setOpened] = useState<JovSendRecord>();
  return (
    <>
      <ul>
        {records.map((record) => {
          const { label, tone, icon: Icon } = statusOf(record);
          return (
            <li key={record.Id}>
              <button
                type="button"
                className="-outline-offset-2 flex h-11 w-full items-center gap-3 rounded-row px-3 text-left text-list transition-colors duration-120 hover:bg-hover"
                onClick={() => setOpened(record)}
              >
                <span className="w-60 max-w-1/3 shrink-0 truncate">{record.Email}</span>
                <span className="min-w-0 flex-1 truncate text-secondary">
                  {record.SubjectContent || texts.noSubject}
                </span>
                <span className="flex w-24 shrink-0">
                  <Badge tone={tone}>
                    <Icon size={12} />
                    {texts[label]}
                  </Badge>
                </span>
                <span className="w-36 shrink-0 whitespace-nowrap text-right text-muted text-note tabular-nums">
                  {formatRecordTime(record.SendTime || record.CreateTime)}
                </span>
              </button>
            </li>
          );
        })}
      </ul>
      {opened && <SendRecordDetail record={opened} onClose={() => setOpened(undefined)} />}
    </>
  );
}

function statusOf({ Status, IsOpen }: JovSendRecord) {
  if (Status === JOV_STATUS.delivered) {
    return {
      label: IsOpen ? "statusOpened" : "statusDelivered",
      tone: "success",
      icon: CircleCheck,
    } as const;
  }
  if (Status === JOV_STATUS.failed) return { label: "statusFailed", tone: "danger", icon: CircleX } as const;
  if (Status === JOV_STATUS.interrupted)
    return { label: "statusInterrupted", tone: "neutral", icon: CircleX } as const;
  return { label: "statusPending", tone: "warning", icon: Clock } as const;
}

const COUNTS = [
  ["Total", "total", "text-primary"],
  ["PendingCount", "statusPending", "text-warning"],
  ["SuccessCount", "statusDelivered", "text-success"],
  ["OpenCount", "statusOpened", "text-accent"],
  ["FailCount", "statusFailed", "text-primary"],
  ["InterruptCount", "statusInterrupted", "text-primary"],
] as const;

export function StatusSummary({
  summary,
  queue = {},
}: {
  summary: JovRecordPage;
  queue?: Record<string, unknown>;
}) {
  const texts = useTexts(cloudMailTexts).cloud;
  // The service doesn't document these fields, so each is shown under the name that it sends.
  const queueFacts = Object.entries(queue).flatMap(([name, value]) =>
    typeof value === "number" || typeof value === "string" ? `${name} ${value}` : [],
  );
  return (
    <p className="flex shrink-0 items-center gap-x-5 whitespace-nowrap px-5 pb-2.5 text-list text-muted tabular-nums">
      {COUNTS.map(([count, label, colour]) => (
        <span key={count}>
          {texts[label]}{" "}
          <b className={classNames("font-semibold", summary[count] && colour)}>
            {formatCount(summary[count])}
          </b>
        </span>
      ))}
      {queueFacts.length > 0 && (
        <span className="ml-auto truncate text-note">{[texts.queue, ...queueFacts].join(" · ")}</span>
      )}
    </p>
  );
}
