/*
 * Lets the user enter MCP servers field by field or as JSON, with one draft behind both. The mode
 * lives in the tab state, so switching it writes there and, where possible, converts the draft by
 * parsing it and building it anew. Saving parses the draft in the current mode and hands the
 * result to the tab's submit function, which updates the store and closes the editor. If that
 * throws, the dialog stays open and shows the message at one field.
 */
import { type ReactNode, useId, useState } from "react";
import type { McpServerConfig } from "../../../../shared/mcp.ts";
import { Field } from "../../../settings/views/providers/Field.tsx";
import { leaveForms, useUnsavedEdits } from "../../../settings/views/unsavedEdits.ts";
import { format, useI18n, useTexts } from "../../../shell/i18n/language.ts";
import { mcpTexts } from "../../../shell/i18n/texts/mcp.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { Dialog } from "../../../shell/ui/Dialog.tsx";
import { Input } from "../../../shell/ui/Input.tsx";
import { SegmentedControl } from "../../../shell/ui/SegmentedControl.tsx";
import {
  configParser,
  createInitialForm,
  FieldError,
  type McpServerForm,
  serializeConfig,
} from "../configParser.ts";
import { useMCPStore } from "../mcpStore.ts";
import { type EditorMode, handleSubmitServerConfigs, useMcpTab } from "../mcpTab.ts";
import { SecretJsonField } from "./SecretJsonField.tsx";

const JSON_EXAMPLE = JSON.stringify(
  { mcpServers: { crm: { command: "npx", args: ["-y", "crm-mcp-server"], env: { API_KEY: "…" } } } },
  null,
  2,
);

/**
 * Holds both representations side by side. They may differ while the user types, since only the
 * one of the current mode is parsed. The keys also serve as endings of the element ids and as the
 * place of a fault.
 */
type Draft = McpServerForm & { json: string };

function draftOf(config: McpServerConfig | undefined): Draft {
  return { ...createInitialForm(config), json: config ? serializeConfig(config) : "" };
}

/** Adds MCP servers, or changes one: in a form, or as the JSON that their makers publish. */
export function ServerEditor({ mode, editingName }: { mode: EditorMode; editingName?: string }) {
  const { t } = useI18n();
  const texts = useTexts(mcpTexts);
  const id = useId();
  // Read once and without a subscription, so that a status change in the store cannot overwrite
  // what the user is typing. It also remains the baseline for unsaved edits.
  const [initial] = useState(() => draftOf(useMCPStore.getState().servers.get(editingName ?? "")?.config));
  const [draft, setDraft] = useState(initial);
  const [fault, setFault] = useState<{ field: keyof Draft; message: string }>();
  useUnsavedEdits(id, JSON.stringify(draft) !== JSON.stringify(initial));

  // Throws if the input is not valid. The result is a list, because one JSON text can describe
  // several servers.
  const parse = () =>
    mode === "form" ? configParser.fromForm(draft) : configParser.fromJson(draft.json, editingName);
  // The editor is cleared only in the callback, which leaves it to `leaveForms` when that happens.
  // Saving does not come this way.
  const close = () => void leaveForms(() => useMcpTab.setState({ editor: undefined }), id);
  const submit = () => {
    try {
      // Parsing ends before the first server is stored, so a mistake in the second of two servers
      // saves neither.
      handleSubmitServerConfigs(parse(), editingName);
    } catch (error) {
      // An error that names no field is shown at the JSON text or, in the form, at the name.
      const field = error instanceof FieldError ? error.field : mode === "json" ? "json" : "name";
      setFault({ field, message: (error as Error).message });
      document.getElementById(id + field)?.focus();
    }
  };
  const switchTo = (next: EditorMode) => {
    try {
      const configs = parse();
      // The form has room for one server only. If the JSON holds two, the draft stays as it is,
      // and the text is still there after switching back, unless the form was filled in validly
      // meanwhile.
      if (configs.length === 1) setDraft(draftOf(configs[0]));
    } catch {
      // What was entered cannot be parsed yet, so it is not carried over between form and JSON.
    }
    setFault(undefined);
    // `editor` is replaced as a whole, so `editingName` must be passed along. Without it, saving
    // would add a server instead of updating the edited one.
    useMcpTab.setState({ editor: { mode: next, editingName } });
  };
  const change = (changes: Partial<Draft>) => {
    setDraft({ ...draft, ...changes });
    setFault(undefined);
  };

  // There is at most one fault at a time, so a single id is enough to link the message to its
  // field. `aria-invalid` also turns the border red through the class names.
  const control = (field: keyof Draft) => ({
    id: id + field,
    value: draft[field],
    ...(fault?.field === field && { "aria-invalid": true, "aria-describedby": `${id}fault` }),
  });
  const faultOf = (field: keyof Draft): ReactNode =>
    fault?.field === field && (
      <p id={`${id}fault`} role="alert" className="wrap-anywhere mt-1 text-danger text-note">
        {fault.message}
      </p>
    );
  // The name is locked during an edit because the store finds the server by it.
  const line = (field: "name" | "command" | "args" | "url", placeholder: string) => (
    <Field label={texts[field]} htmlFor={id + field}>
      <Input
        {...control(field)}
        className={
          field === "name" ? "aria-invalid:border-danger" : "font-mono text-list aria-invalid:border-danger"
        }
        placeholder={placeholder}
        autoComplete="off"
        spellCheck={false}
        disabled={field === "name" && editingName !== undefined}
        onChange={({ target }) => change({ [field]: target.value })}
      />
      {faultOf(field)}
    </Field>
  );
  // `SecretJsonField` creates its mask once, from the first `hides` it gets, so the key keeps one
  // field from taking over another's instance. In the full JSON only variables and headers are
  // hidden, which leaves command and address readable. `onChange` delivers the text with its
  // secrets revealed, so the parser gets real values.
  const block = (field: "env" | "headers" | "json", placeholder: string) => (
    <SecretJsonField
      {...control(field)}
      key={field}
      label={texts[field]}
      hides={field === "json" ? "env and headers" : "all values"}
      rows={field === "json" ? 14 : 3}
      placeholder={placeholder}
      onChange={(value) => change({ [field]: value })}
    >
      {faultOf(field)}
    </SecretJsonField>
  );

  // The save button lies in the footer, outside the form, and is tied to it by `form={id}`. The
  // button and the Enter key in an input thus both end in `onSubmit`.
  return (
    <Dialog
      open
      onClose={close}
      className="w-140"
      title={editingName === undefined ? texts.addTitle : format(texts.editTitle, { name: editingName })}
      description={texts.trustHint}
      footer={
        <>
          <Button variant="ghost" onClick={close}>
            {t.common.cancel}
          </Button>
          <Button type="submit" form={id}>
            {t.common.save}
          </Button>
        </>
      }
    >
      <form
        id={id}
        className="min-h-104 space-y-2"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and reload the page, and the draft
          // would be lost.
          event.preventDefault();
          submit();
        }}
      >
        <div className="flex flex-wrap justify-between gap-2">
          <SegmentedControl
            label={texts.editorMode}
            value={mode}
            onChange={switchTo}
            options={[
              { value: "form", label: texts.form },
              { value: "json", label: "JSON" },
            ]}
          />
          {mode === "form" && (
            <SegmentedControl
              label={texts.transport}
              value={draft.transport}
              onChange={(transport) => change({ transport })}
              options={[
                { value: "stdio", label: texts.stdio },
                { value: "http", label: texts.http },
              ]}
            />
          )}
        </div>
        {mode === "json" && block("json", JSON_EXAMPLE)}
        {mode === "form" && line("name", texts.namePlaceholder)}
        {mode === "form" && draft.transport === "stdio" && (
          <>
            {line("command", "npx")}
            {line("args", '-y crm-mcp-server "D:\\My Files"')}
            {block("env", '{"API_KEY": "…"}')}
          </>
        )}
        {mode === "form" && draft.transport === "http" && (
          <>
            {line("url", "https://example.com/mcp")}
            {block("headers", '{"Authorization": "Bearer …"}')}
          </>
        )}
      </form>
    </Dialog>
  );
}
