/*
 * Turns one advisor contact into a card whose wording depends on the product edition. Empty phone
 * or WeChat values drop their rows, and the QR code disappears when it has no address or its
 * picture fails to load. Copy feedback and the enlarged preview are kept as local state in the
 * small components below, so the card itself holds none.
 */
import { Check, Copy } from "lucide-react";
import { useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { advisorTexts } from "../../shell/i18n/texts/advisor.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useCopy } from "../../shell/ui/useCopy.ts";
import type { AdvisorContact } from "./advisorClient.ts";
import { formatAdvisorDisplayName, getGenderInfo } from "./advisorName.ts";
import { GenderAvatar } from "./GenderAvatar.tsx";

const COPIED_MS = 1500;

/** The advisor's business card: name, phone, WeChat and QR code. */
export function AdvisorCard({ contact }: { contact: AdvisorContact }) {
  const texts = useTexts(advisorTexts);
  // The avatar and the displayed name both use this icon value, so picture and form of address
  // cannot disagree.
  const { icon, label } = getGenderInfo(contact.sex);
  // Completes the text keys, for example badgeDomestic or taglineIntlLine1. Each of these texts
  // must therefore exist under both endings.
  const edition = productEdition.isDomestic ? "Domestic" : "Intl";
  return (
    <div className="overflow-hidden rounded-card border border-border">
      <div className="bg-accent-soft p-4">
        <div className="flex items-center gap-3">
          <GenderAvatar gender={icon} label={label} />
          <div className="min-w-0">
            <p className="truncate font-semibold text-h2">{formatAdvisorDisplayName(contact.name, icon)}</p>
            <p className="font-medium text-accent text-note">{texts[`badge${edition}`]}</p>
          </div>
        </div>
        <p className="mt-3 text-list text-secondary">
          {texts[`tagline${edition}Line1`]}
          <br />
          {texts[`tagline${edition}Line2`]}
        </p>
      </div>
      <div className="flex items-center gap-3 p-4">
        <dl className="min-w-0 flex-1 space-y-2">
          <ContactRow label={texts.mobileLabel} value={contact.mobile} />
          <ContactRow label={texts.wechatLabel} value={contact.wechat} />
        </dl>
        {contact.qrCodeUrl && <QrCode key={contact.qrCodeUrl} address={contact.qrCodeUrl} />}
      </div>
    </div>
  );
}

function ContactRow({ label, value }: { label: string; value: string }) {
  if (!value) return null;
  return (
    <div>
      <dt className="text-muted text-note">{label}</dt>
      <dd className="flex items-center gap-1 font-medium text-body tabular-nums">
        <span className="select-text truncate">{value}</span>
        <CopyButtonLight text={value} />
      </dd>
    </div>
  );
}

function CopyButtonLight({ text }: { text: string }) {
  // The check mark replaces the copy icon while copied is set, with 1500 ms passed as its
  // duration.
  const { copied, copy } = useCopy(COPIED_MS);
  return (
    <IconButton label={useTexts(advisorTexts).copy} size="icon-xs" onClick={() => copy(text)}>
      {copied ? <Check size={14} className="text-success" /> : <Copy size={14} />}
    </IconButton>
  );
}

/**
 * The card uses the address as key, so a new address starts again with a closed preview and a
 * fresh attempt to load.
 */
function QrCode({ address }: { address: string }) {
  const texts = useTexts(advisorTexts);
  const [isEnlarged, setEnlarged] = useState(false);
  const [isBroken, setBroken] = useState(false);
  // Removes the button and the preview together once the small picture has failed. The return has
  // to come after the hooks, since React needs the same hooks on every render.
  if (isBroken) return null;
  // The QR code stands on white in the dark theme too: on a dark ground phones cannot read it.
  const picture = "mx-auto aspect-square rounded-badge border border-border bg-[#fff] object-contain p-1";
  return (
    <>
      <button
        type="button"
        className="w-32 shrink-0 rounded-badge text-muted text-note"
        onClick={() => setEnlarged(true)}
      >
        <img src={address} alt="" className={`${picture} mb-1 w-24`} onError={() => setBroken(true)} />
        {texts.scanQrCode}
      </button>
      <Dialog
        open={isEnlarged}
        onClose={() => setEnlarged(false)}
        title={texts.qrPreviewAlt}
        description={texts.qrPreviewHint}
        className="w-90"
      >
        <img src={address} alt={texts.qrPreviewAlt} className={`${picture} w-full`} />
      </Dialog>
    </>
  );
}
