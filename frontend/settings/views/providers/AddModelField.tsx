/*
 * Collects one model id as text and hands it, trimmed, to `onAdd` on submit, whether by Enter or
 * by the button. It knows nothing of the existing models, so the caller deals with duplicates. It
 * renders its own form, so it must not stand inside another.
 */
import { Plus } from "lucide-react";
import { useState } from "react";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { Input } from "../../../shell/ui/Input.tsx";

interface AddModelFieldProps {
  id: string;
  onAdd: (modelId: string) => void;
}

/** For models that the provider's own list lacks. */
export function AddModelField({ id, onAdd }: AddModelFieldProps) {
  const { t } = useI18n();
  const [modelId, setModelId] = useState("");
  return (
    <form
      className="flex gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        if (modelId.trim()) onAdd(modelId.trim());
        setModelId("");
      }}
    >
      <Input
        id={id}
        spellCheck={false}
        placeholder={t.settings.addProvider.manualModel}
        value={modelId}
        onChange={(event) => setModelId(event.target.value)}
      />
      <Button type="submit" variant="outline" className="h-9" disabled={!modelId.trim()}>
        <Plus size={15} />
        {t.settings.addProvider.addModel}
      </Button>
    </form>
  );
}
