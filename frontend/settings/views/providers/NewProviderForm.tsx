import { ExternalLink } from "lucide-react";
import { useId } from "react";
import { classNames } from "../../../shell/classNames.ts";
import { openUrl } from "../../../shell/desktopBridge/shell.ts";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { Input } from "../../../shell/ui/Input.tsx";
import { getProviderGuides, type ProviderOption } from "../../providers/providerOptions.ts";
import { InlineNotice } from "../InlineNotice.tsx";
import { Field } from "./Field.tsx";
import { KeyField } from "./KeyField.tsx";
import { ModelChoice } from "./ModelChoice.tsx";
import { ProviderMark } from "./ProviderMark.tsx";
import { SubscriptionSignInBlock } from "./SubscriptionSignInBlock.tsx";
import type { ProviderDraftControls } from "./useProviderDraft.ts";
import type { SubscriptionSignIn } from "./useSubscriptionSignIn.ts";

interface NewProviderFormProps {
  /** The id of the form that is submitted when the user presses Enter in a field. */
  formId: string;
  option: ProviderOption;
  controls: ProviderDraftControls;
  /** Set only for the ChatGPT subscription, which has a sign-in instead of an address and a key. */
  signIn: SubscriptionSignIn | undefined;
}

/** The second step of adding a provider: how to reach it, and which of its models to use. */
export function NewProviderForm({ formId, option, controls, signIn }: NewProviderFormProps) {
  const { t, format } = useI18n();
  const id = useId();
  const { draft, change } = controls;
  const { testResult: test } = draft;
  const texts = t.settings.addProvider;
  const guide = getProviderGuides()[option.id];
  // For a known provider the user only has to enter the key. So name and address, which are already filled in, come
  // last.
  const isKnown = option.catalog !== undefined;
  const connection = (
    <div className="grid grid-cols-2 gap-4">
      <Field
        label={t.settings.providerCard.name}
        htmlFor={`${id}-name`}
        className={classNames(signIn && "col-span-2")}
      >
        <Input
          id={`${id}-name`}
          form={formId}
          placeholder={texts.namePlaceholder}
          value={draft.name}
          onChange={(event) => change({ name: event.target.value, isNameEdited: true })}
        />
      </Field>
      {!signIn && (
        <Field label={t.settings.providerCard.baseUrl} htmlFor={`${id}-url`}>
          <Input
            id={`${id}-url`}
            form={formId}
            autoFocus={!isKnown}
            spellCheck={false}
            placeholder={texts.baseUrlPlaceholder}
            value={draft.baseUrl}
            onChange={(event) => controls.changeConnection({ baseUrl: event.target.value })}
          />
        </Field>
      )}
    </div>
  );
  return (
    <div className="space-y-4">
      <div className="flex items-center gap-3 rounded-card border border-border bg-surface p-2.5">
        <ProviderMark name={option.label} baseUrl={option.catalog?.baseUrl} />
        <span className="min-w-0 flex-1 truncate font-medium text-body">{option.label}</span>
        <Button variant="ghost" size="sm" onClick={controls.changeOption}>
          {texts.change}
        </Button>
      </div>
      {guide && (
        <p className="text-list text-secondary">
          {guide.hint}{" "}
          <button
            type="button"
            className="inline-flex items-center gap-1 font-medium text-accent hover:underline"
            onClick={() => void openUrl(guide.url)}
          >
            {guide.urlLabel}
            <ExternalLink size={12} />
          </button>
        </p>
      )}
      {!isKnown && connection}
      {signIn ? (
        <SubscriptionSignInBlock signIn={signIn} onSignedIn={controls.fetchModels} />
      ) : (
        <Field label={t.settings.providerCard.apiKey} htmlFor={`${id}-key`}>
          <KeyField
            id={`${id}-key`}
            autoFocus={isKnown}
            isOptional={!isKnown}
            value={draft.apiKey}
            onChange={controls.changeKey}
          />
        </Field>
      )}
      <ModelChoice
        id={`${id}-model`}
        option={option}
        controls={controls}
        canFetch={signIn ? signIn.isAuthenticated : draft.baseUrl.trim() !== ""}
      />
      {isKnown && connection}
      {test && (
        // Scrolls to the test's result, which would be out of sight in a small window.
        <div ref={(notice) => notice?.scrollIntoView({ block: "nearest" })}>
          <InlineNotice tone={test.success ? "success" : "danger"}>
            {test.success
              ? format(t.settings.validationSuccess, { latency: test.latencyMs })
              : test.error || t.settings.validationFailed}
          </InlineNotice>
        </div>
      )}
    </div>
  );
}
