import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { useCopy } from "../../shell/ui/useCopy.ts";
import { webhookAddressOf } from "../inbound/webhookReceiver.ts";

/** Shows the address to which the platform has to post messages, for the user to copy. */
export function WebhookUrlField({ id, platform }: { id: string; platform: string }) {
  const { format } = useI18n();
  const texts = useTexts(imChannelSettingsTexts);
  const [address, setAddress] = useState("");
  const [error, setError] = useState<string>();
  const { copied, copy } = useCopy();
  useEffect(() => {
    webhookAddressOf(platform).then(setAddress, (failure) => setError(failureText(failure)));
  }, [platform]);
  if (error) {
    return <p className="py-2 text-danger text-list">{format(texts.webhookFailed, { error })}</p>;
  }
  return (
    <div className="flex items-center gap-1">
      <Input
        id={id}
        readOnly
        value={address}
        className="bg-sunken font-mono text-list"
        onFocus={({ target }) => target.select()}
      />
      <IconButton
        label={copied ? texts.copied : texts.copy}
        disabled={!address}
        onClick={() => copy(address)}
      >
        {copied ? <Check size={15} className="text-success" /> : <Copy size={15} />}
      </IconButton>
    </div>
  );
}
