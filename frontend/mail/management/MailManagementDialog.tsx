import { type LucideIcon, Mail, Settings2 } from "lucide-react";
import { Tabs } from "radix-ui";
import { useState } from "react";
import { leaveForms } from "../../settings/views/unsavedEdits.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { EmailAccountsSection } from "./EmailAccountsSection.tsx";
import { MailPreferencesPanel } from "./MailPreferencesPanel.tsx";

const CONTENT = "overlay-scroll -mr-5 -mb-5 min-w-0 flex-1 pt-1 pr-5 pb-5 pl-5 outline-none";

/** Always opens with the accounts. Each tab loads its data again when it is shown. */
export function MailManagementDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const texts = useTexts(mailTexts).management;
  const [tab, setTab] = useState("accounts");
  const close = () => {
    setTab("accounts");
    onClose();
  };
  return (
    <Dialog
      open={open}
      onClose={() => void leaveForms(close)}
      title={texts.title}
      description={texts.subtitle}
      className="h-180 w-215"
    >
      <Tabs.Root
        value={tab}
        onValueChange={(chosen) => void leaveForms(() => setTab(chosen))}
        // `leaveForms` may ask about unsaved changes, and afterwards the tab gets the focus back. With automatic
        // activation, that focus would press the tab again.
        activationMode="manual"
        orientation="vertical"
        className="flex h-full pt-2"
      >
        <Tabs.List className="w-40 shrink-0 space-y-0.5">
          <DialogTab value="accounts" icon={Mail} label={texts.tabAccounts} />
          <DialogTab value="preferences" icon={Settings2} label={texts.tabPreferences} />
        </Tabs.List>
        <Tabs.Content value="accounts" className={CONTENT}>
          <EmailAccountsSection />
        </Tabs.Content>
        <Tabs.Content value="preferences" className={CONTENT}>
          <MailPreferencesPanel />
        </Tabs.Content>
      </Tabs.Root>
    </Dialog>
  );
}

function DialogTab({ value, icon: Icon, label }: { value: string; icon: LucideIcon; label: string }) {
  return (
    <Tabs.Trigger
      value={value}
      className="-outline-offset-2 flex h-9 w-full items-center gap-2.5 rounded-row px-2.5 text-list text-secondary transition-colors duration-120 hover:bg-hover data-[state=active]:bg-accent-soft data-[state=active]:font-medium data-[state=active]:text-accent"
    >
      <Icon size={16} />
      {label}
    </Tabs.Trigger>
  );
}
