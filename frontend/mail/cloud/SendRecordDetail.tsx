import { AtSign, Clock, Eye, Hash, type LucideIcon, Mail, Reply, Send, Type } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { JOV_STATUS, type JovSendRecord } from "../../../shared/api/jov.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { jovMailClient } from "../api/jovMailClient.ts";
import { MailHtmlFrame } from "../detail/MailHtmlFrame.tsx";
import { formatRecordTime } from "./formatting.ts";

function detailStatusBadge(status: number) {
  if (status === JOV_STATUS.delivered) return ["statusSuccess", "success"] as const;
  if (status === JOV_STATUS.failed) return ["statusFailed", "danger"] as const;
  if (status === JOV_STATUS.pending) return ["statusPending", "warning"] as const;
  return [status === JOV_STATUS.interrupted ? "statusInterrupted" : "statusUnsent", "neutral"] as const;
}

/** The details of a sent mail. What the list knows is shown at once, and the rest when the service has answered. */
export function SendRecordDetail({ record, onClose }: { record: JovSendRecord; onClose: () => void }) {
  const { sendRecord: texts, cloud } = useTexts(cloudMailTexts);
  const [{ ReplyEmail, Content }, setDetail] = useState<Record<string, unknown>>({});
  useEffect(() => {
    jovMailClient.getSendRecordDetail(record.Id).then(
      ({ Data }) => setDetail(Data ?? {}),
      () => {},
    );
  }, [record.Id]);
  const [status, tone] = detailStatusBadge(record.Status);
  return (
    <Dialog open onClose={onClose} title={texts.title} className="w-150">
      <div className="select-text space-y-4">
        <Section icon={Mail} title={texts.mail}>
          <FieldItem icon={AtSign} label={texts.recipient} value={record.Email} />
          <FieldItem icon={Type} label={texts.subject} value={record.SubjectContent || cloud.noSubject} />
          {Boolean(ReplyEmail) && <FieldItem icon={Reply} label={texts.replyTo} value={String(ReplyEmail)} />}
        </Section>
        <Section icon={Send} title={texts.delivery} badge={<Badge tone={tone}>{texts[status]}</Badge>}>
          <FieldItem icon={Hash} label={texts.id} value={String(record.Id)} />
          <FieldItem
            icon={Eye}
            label={texts.opened}
            value={record.IsOpen ? cloud.statusOpened : cloud.notOpened}
          />
          <FieldItem icon={Clock} label={texts.queuedAt} value={formatRecordTime(record.CreateTime)} />
          <FieldItem icon={Clock} label={texts.sentAt} value={formatRecordTime(record.SendTime)} />
        </Section>
        {Boolean(Content) && (
          <MailHtmlFrame
            html={String(Content)}
            label={texts.content}
            className="h-56 w-full rounded-card border border-border"
            onEscape={onClose}
          />
        )}
      </div>
    </Dialog>
  );
}

interface SectionProps {
  icon: LucideIcon;
  title: string;
  badge?: ReactNode;
  children: ReactNode;
}

function Section({ icon: Icon, title, badge, children }: SectionProps) {
  return (
    <section>
      <h3 className="mb-2 flex items-center gap-2 font-semibold text-list">
        <Icon size={14} className="text-muted" />
        {title}
        {badge}
      </h3>
      <dl className="grid grid-cols-2 gap-3 rounded-card bg-sunken p-3">{children}</dl>
    </section>
  );
}

function FieldItem({ icon: Icon, label, value }: { icon: LucideIcon; label: string; value: string }) {
  return (
    <div className="min-w-0">
      <dt className="flex items-center gap-1.5 text-muted text-note">
        <Icon size={12} />
        {label}
      </dt>
      <dd className="break-words text-list">{value}</dd>
    </div>
  );
}
