import { useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { SubmittedSearchField } from "../../shell/ui/SearchField.tsx";
import { LabelledSelect } from "../LabelledSelect.tsx";
import type { RecordFilters } from "./SendRecords.ts";

interface SendRecordFiltersProps {
  filters: RecordFilters;
  onChange: (changes: Partial<RecordFilters>) => void;
}

export function SendRecordFilters({ filters, onChange }: SendRecordFiltersProps) {
  const texts = useTexts(cloudMailTexts).cloud;
  return (
    <>
      {/* Doesn't search at each key, because the service finds nothing for half an address. */}
      <SubmittedSearchField
        label={texts.searchPlaceholder}
        className="w-64"
        value={filters.recipient}
        onSearch={(recipient) => onChange({ recipient })}
      />
      <LabelledSelect
        label={texts.statusFilter}
        className="w-32"
        value={filters.status}
        options={[
          { value: "all", label: texts.anyStatus },
          { value: "pending", label: texts.statusPending },
          { value: "delivered", label: texts.statusDelivered },
          { value: "failed", label: texts.statusFailed },
          { value: "interrupted", label: texts.statusInterrupted },
        ]}
        onChange={(status) => onChange({ status })}
      />
      <LabelledSelect
        label={texts.openFilter}
        className="w-36"
        value={filters.opening}
        options={[
          { value: "all", label: texts.anyOpen },
          { value: "opened", label: texts.statusOpened },
          { value: "unopened", label: texts.notOpened },
        ]}
        onChange={(opening) => onChange({ opening })}
      />
      <LabelledSelect
        label={texts.rangeFilter}
        className="w-32"
        value={filters.range}
        options={(["all", "today", "7d", "30d"] as const).map((value) => ({
          value,
          label: texts.ranges[value],
        }))}
        onChange={(range) => onChange({ range })}
      />
    </>
  );
}
