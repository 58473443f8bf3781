/*
 * Draws options as wrapping buttons and shows the chosen one as pressed. It keeps no state: a
 * click only reports the value, and the mark moves once the parent passes that value back.
 */
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { skillMarketTexts } from "../../shell/i18n/texts/skillMarket.ts";
import { Button } from "../../shell/ui/Button.tsx";

interface CategoryChipsProps {
  /**
   * If it matches no option, as with undefined, no button is pressed.
   */
  value: string | undefined;
  onChange: (value: string) => void;
  /**
   * The values must differ, since they also serve as React keys. An empty string is allowed, and
   * the catalogue uses it for all categories.
   */
  options: { value: string; label: string }[];
}

export function CategoryChips({ value, onChange, options }: CategoryChipsProps) {
  const texts = useTexts(skillMarketTexts);
  return (
    <fieldset aria-label={texts.categoriesLabel} className="flex min-w-0 flex-1 flex-wrap gap-1">
      {options.map((option) => (
        <Button
          key={option.value}
          variant="ghost"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
          className={classNames(
            "px-3",
            option.value === value && "bg-accent-soft text-accent hover:bg-accent-soft hover:text-accent",
          )}
        >
          {option.label}
        </Button>
      ))}
    </fieldset>
  );
}
