/*
 * Lets the user edit the configuration of a digital human in one of two forms, depending on
 * whether `useProductDetails` finds a cloud item for the product. Both forms keep the input in
 * their own state and give `ConfigForm` a `save` function, which it runs on submit and whose error
 * message it shows. `save` trims and checks the input, stores it and then calls `onSaved`, which
 * here is the page's `onBack`. So a successful save leaves the page, and a failed one keeps it
 * open.
 */
import { type FormEvent, type ReactNode, useId, useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { digitalHumanTexts } from "../../shell/i18n/texts/digitalHuman.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { FieldLabel } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { PageHeader } from "../../shell/ui/PageHeader.tsx";
import { renameCloudProduct } from "../cloud/cloudProducts.ts";
import { type ApiProductItem, updateDigitalHumanProduct } from "../cloud/digitalHumanClient.ts";
import { configure, useConfigurations } from "../products/configurations.ts";
import type { DigitalHumanConfig, DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import { DigitalHumanAccountBar } from "./AccountBar.tsx";
import { masked } from "./masked.ts";
import { useProductDetails } from "./useProductDetails.ts";

interface ProductConfigPageProps {
  product: DigitalHumanProduct;
  onBack: () => void;
}

/**
 * If the account has this product, its name and wake word are stored by the service. Otherwise the whole configuration
 * is a file on this computer.
 */
export function ProductConfigPage({ product, onBack }: ProductConfigPageProps) {
  const { config: texts } = useTexts(marlunTexts);
  const { name, config, apiProductItem } = useProductDetails(product);
  const isRead = useConfigurations((configurations) => product.id in configurations);
  return (
    <div className="overlay-scroll flex min-h-0 flex-1 flex-col">
      <PageHeader title={texts.title} description={name} back={{ label: texts.back, onBack }} />
      <div className="flex max-w-180 flex-col gap-5 px-5 pb-8">
        <DigitalHumanAccountBar />
        {apiProductItem ? (
          <CloudForm key={apiProductItem.Id} item={apiProductItem} onSaved={onBack} />
        ) : (
          // Right after the start of the program the configuration files are still being read. A form that is shown
          // before would begin with empty fields.
          isRead && <LocalForm product={product} config={config} onSaved={onBack} />
        )}
      </div>
    </div>
  );
}

function CloudForm({ item, onSaved }: { item: ApiProductItem; onSaved: () => void }) {
  const { config: texts } = useTexts(marlunTexts);
  const { form } = useTexts(digitalHumanTexts);
  // The item is read only at the first render, so a later update of it does not overwrite what the
  // user is typing. The `key` set by the page starts a new form for another item.
  const [name, setName] = useState(item.Name ?? "");
  const [wakeWord, setWakeWord] = useState(item.WakeWord ?? "");
  const save = async (): Promise<string | undefined> => {
    const change = { Name: name.trim(), WakeWord: wakeWord.trim() };
    // Checked after trimming, so a name of nothing but spaces counts as missing. The wake word may
    // be empty.
    if (!change.Name) return texts.nameRequired;
    const answer = await updateDigitalHumanProduct({ Id: item.Id, ...change });
    if (!answer) return texts.networkError;
    // Nothing but `true` itself counts as success. `||` replaces an empty message too, which would
    // otherwise show the user no error at all.
    if (answer.Result !== true) return String(answer.MessageText || texts.saveFailed);
    // Reached only when the service has accepted the change, so a refused name is not passed on.
    renameCloudProduct(item.Id, change);
    onSaved();
    return undefined;
  };
  return (
    <ConfigForm save={save}>
      <Section title={texts.productNameSection}>
        <Field label={texts.nameLabel} placeholder={texts.namePlaceholder} value={name} onChange={setName} />
      </Section>
      <Section title={texts.sdkSection} hint={texts.sdkHint}>
        <dl className="grid grid-cols-[max-content_1fr] gap-x-6 gap-y-1.5 text-list">
          <dt className="text-muted">{form.shareCode}</dt>
          <dd className="font-mono">{masked(item.SdkShareCode)}</dd>
          <dt className="text-muted">{form.displayInstanceId}</dt>
          <dd className="font-mono">{masked(item.SdkDisplayInstanceID)}</dd>
        </dl>
      </Section>
      <Section title={texts.wakeWordSection}>
        <Field
          label={texts.wakeWordSection}
          placeholder={texts.wakeWordPlaceholder}
          value={wakeWord}
          onChange={setWakeWord}
        />
      </Section>
    </ConfigForm>
  );
}

interface LocalFormProps {
  product: DigitalHumanProduct;
  config: DigitalHumanConfig;
  onSaved: () => void;
}

function LocalForm({ product, config, onSaved }: LocalFormProps) {
  const { config: texts } = useTexts(marlunTexts);
  const { form } = useTexts(digitalHumanTexts);
  // Like the cloud form, this takes the configuration once and then keeps its own copy, which is
  // stored only on saving.
  const [values, setValues] = useState(config);
  // Each field has its label first and its placeholder second. `as const` makes the pairs tuples,
  // so that the types know both positions.
  const labels = {
    shareCode: [form.shareCode, form.shareCodePlaceholder],
    displayInstanceId: [form.displayInstanceId, form.displayInstanceIdPlaceholder],
    wakeWord: [texts.wakeWordSection, texts.wakeWordPlaceholder],
  } as const;
  const save = async (): Promise<string | undefined> => {
    // A copy, because trimming `values` itself would change React's state in place. If the check
    // below fails, the fields still show what was typed, spaces included.
    const trimmed = { ...values };
    for (const { key } of product.configSchema) trimmed[key] = trimmed[key].trim();
    // An input of two spaces has become "" by now and counts as missing. Fields that the schema
    // does not mark as required may stay empty.
    if (product.configSchema.some(({ key, required }) => required && !trimmed[key])) return form.required;
    // If this rejects, `onSaved` is not called: the page stays open and `ConfigForm` shows its
    // general message.
    await configure(product, trimmed);
    onSaved();
    return undefined;
  };
  return (
    <ConfigForm save={save}>
      <Section title={texts.subtitle} hint={form.source}>
        {product.configSchema.map(({ key, required }) => (
          <Field
            key={key}
            label={labels[key][0]}
            placeholder={labels[key][1]}
            isRequired={required}
            value={values[key]}
            onChange={(value) => setValues({ ...values, [key]: value })}
          />
        ))}
      </Section>
    </ConfigForm>
  );
}

/** `save` returns an error message, or undefined if it has succeeded. */
function ConfigForm({ save, children }: { save: () => Promise<string | undefined>; children: ReactNode }) {
  const { config: texts } = useTexts(marlunTexts);
  const [isSaving, setSaving] = useState(false);
  const [message, setMessage] = useState("");
  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setSaving(true);
    // Removes the error of the last attempt, so that it does not stand beside the button while the
    // next one is running.
    setMessage("");
    try {
      setMessage((await save()) ?? "");
    } catch {
      setMessage(texts.saveFailed);
    }
    // Also reached after an error, because the `catch` above does not throw it again. Otherwise
    // the button would stay disabled and the user could not retry.
    setSaving(false);
  };
  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-5">
      {children}
      <div className="flex items-center gap-3">
        <Button type="submit" className="h-9" disabled={isSaving}>
          {isSaving ? texts.saving : texts.save}
        </Button>
        <p role="alert" className="text-danger text-list">
          {message}
        </p>
      </div>
    </form>
  );
}

function Section({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-3 rounded-card border border-border bg-card p-4">
      <div>
        <h2 className="font-semibold text-h3">{title}</h2>
        {hint && <p className="text-muted text-note">{hint}</p>}
      </div>
      {children}
    </section>
  );
}

interface FieldProps {
  label: string;
  placeholder: string;
  value: string;
  isRequired?: boolean;
  onChange: (value: string) => void;
}

function Field({ label, placeholder, value, isRequired, onChange }: FieldProps) {
  // Ties the label to its input, with an id that differs for each field on the page.
  const id = useId();
  return (
    <div>
      <FieldLabel htmlFor={id} isRequired={isRequired}>
        {label}
      </FieldLabel>
      <Input
        id={id}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}
