import type { ImapSettings, MailSecurity, SmtpSettings } from "../../../shared/mail.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { emailAccountTexts } from "../../shell/i18n/texts/emailAccounts.ts";
import { Labelled } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { Select } from "../../shell/ui/Select.tsx";

type Settings = Partial<ImapSettings & SmtpSettings>;

/** The usual port for each kind of encryption. */
const USUAL_PORTS = { imap: { tls: 993, starttls: 143 }, smtp: { tls: 465, starttls: 587 } };

interface ServerEditorProps {
  title: string;
  kind: "imap" | "smtp";
  settings: Settings;
  onChange: (settings: Settings) => void;
}

export function ServerEditor({ title, kind, settings, onChange }: ServerEditorProps) {
  const texts = useTexts(emailAccountTexts);
  const change = (changes: Settings) => onChange({ ...settings, ...changes });
  const text = (field: "host" | "username" | "defaultMailbox" | "fromAddress", placeholder: string) => (
    <Labelled label={texts[field]} className="col-span-2">
      <Input
        spellCheck={false}
        placeholder={placeholder}
        value={settings[field] ?? ""}
        onChange={({ target }) => change({ [field]: target.value })}
      />
    </Labelled>
  );
  const security = settings.security ?? (kind === "imap" ? "tls" : "starttls");
  return (
    <fieldset
      aria-label={title}
      className="grid min-w-0 grid-cols-2 content-start gap-x-2 gap-y-3 rounded-card border border-border p-3"
    >
      <p className="col-span-2 font-semibold text-list">{title}</p>
      {text("host", `${kind}.example.com`)}
      <Labelled label={texts.port}>
        <Input
          type="number"
          min={1}
          max={65535}
          placeholder={String(USUAL_PORTS[kind][security])}
          value={settings.port || ""}
          onChange={({ target }) => change({ port: Number(target.value) })}
        />
      </Labelled>
      <Labelled label={texts.security}>
        <Select
          portal
          value={settings.security ?? ""}
          placeholder={texts.providers.auto}
          options={[
            { value: "tls", label: "SSL/TLS" },
            { value: "starttls", label: "STARTTLS" },
          ]}
          onChange={(value) => {
            const chosen = value as MailSecurity;
            change({ security: chosen, port: settings.port || USUAL_PORTS[kind][chosen] });
          }}
        />
      </Labelled>
      {text("username", texts.usernamePlaceholder)}
      {kind === "imap" ? text("defaultMailbox", "INBOX") : text("fromAddress", texts.usernamePlaceholder)}
      <label className="col-span-2 flex items-center gap-2 text-list text-secondary">
        <input
          type="checkbox"
          className="size-3.5 shrink-0 accent-accent"
          checked={settings.rejectUnauthorized !== false}
          onChange={({ target }) => change({ rejectUnauthorized: target.checked })}
        />
        {texts.verifyTls}
      </label>
    </fieldset>
  );
}
