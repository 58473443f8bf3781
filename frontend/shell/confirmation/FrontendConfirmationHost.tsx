import { useRef, useSyncExternalStore } from "react";
import { useI18n } from "../i18n/language.ts";
import { ConfirmDialog } from "../ui/ConfirmDialog.tsx";
import { frontendConfirmationService as service } from "./FrontendConfirmationService.ts";

/** Shows the dialog for the first question in the queue. Mounted once. */
export function FrontendConfirmationHost() {
  const { t } = useI18n();
  const request = useSyncExternalStore(service.subscribe, service.getSnapshot);
  // Keeps the answered question's text, so that the dialog is not empty while it fades out.
  const latest = useRef(request);
  if (request) latest.current = request;
  const options = latest.current?.options;
  const answer = (confirmed: boolean) => {
    if (request) service.resolve(request.id, confirmed);
  };
  return (
    <ConfirmDialog
      open={request !== undefined}
      title={options?.title ?? ""}
      message={options?.message ?? ""}
      confirmText={options?.confirmText ?? t.common.confirm}
      cancelText={options?.cancelText ?? t.common.cancel}
      variant={options?.variant}
      startsOnCancel={options?.startsOnCancel}
      alternative={
        options?.alternative && {
          text: options.alternative.text,
          choose: () => {
            if (request) options.alternative?.choose();
            answer(false);
          },
        }
      }
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    />
  );
}
