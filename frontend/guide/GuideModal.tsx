import { Dialog } from "radix-ui";
import { openUrl } from "../shell/desktopBridge/shell.ts";
import { useI18n, useTexts } from "../shell/i18n/language.ts";
import { guideTexts } from "../shell/i18n/texts/guide.ts";
import { productEdition } from "../shell/productEdition.ts";
import { serviceAddress } from "../shell/services.ts";
import { Button } from "../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../shell/ui/Dialog.tsx";

interface GuideModalProps {
  open: boolean;
  onClose: () => void;
  onNavigateToAIServices: () => void;
}

/** Tells a new user that he has to set up a model first. */
export function GuideModal({ open, onClose, onNavigateToAIServices }: GuideModalProps) {
  const domestic = useI18n().t.shellExtras.guide;
  const texts = {
    ...useTexts(guideTexts),
    ...(productEdition.isDomestic && { ...domestic, step1Link: domestic.configureNow }),
  };
  const tutorial = serviceAddress("site", "/help/api-key/");
  return (
    <DialogFrame open={open} onClose={onClose} isDescribed className="relative w-110">
      <div data-guide className="overlay-scroll flex flex-col px-8 pt-9 pb-7">
        <img src="/icon.svg" alt="" className="mx-auto size-14" />
        <Dialog.Title className="mt-4 text-center font-semibold text-h1">{texts.title}</Dialog.Title>
        <Dialog.Description className="mt-1.5 text-center text-list text-muted">
          {texts.subtitle}
        </Dialog.Description>
        <ol className="my-6 flex flex-col gap-4">
          {([1, 2, 3] as const).map((step) => (
            <li key={step} className="flex items-center gap-3.5">
              <span className="grid size-9 shrink-0 place-items-center rounded-card bg-accent-soft font-semibold text-accent text-list tabular-nums">
                0{step}
              </span>
              <span>
                <span className="block font-medium text-body">{texts[`step${step}Title`]}</span>
                <span className="block text-muted text-note">{texts[`step${step}Desc`]}</span>
              </span>
            </li>
          ))}
        </ol>
        <Button
          className="h-10 text-body"
          onClick={() => {
            onClose();
            onNavigateToAIServices();
          }}
        >
          {texts.step1Link}
        </Button>
        {tutorial && (
          <Button variant="ghost" className="mt-2 -mb-2" onClick={() => openUrl(tutorial).catch(() => {})}>
            {texts.tutorial}
          </Button>
        )}
      </div>
      <DialogCloseButton className="absolute top-3 right-3" />
    </DialogFrame>
  );
}
