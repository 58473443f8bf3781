/*
 * Shows the sections of a text as a numbered list of editable text areas. It keeps no state of its
 * own: an edit hands the parent a new array in which one section is replaced, and the change shows
 * only once the parent passes that array back.
 */
import { format, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { TextArea } from "../../shell/ui/TextArea.tsx";

interface SectionFieldsProps {
  sections: string[];
  onChange: (sections: string[]) => void;
}

export function SectionFields({ sections, onChange }: SectionFieldsProps) {
  const texts = useTexts(cloudKnowledgeTexts).urlParse;
  return (
    <ol className="space-y-3">
      {sections.map((section, index) => {
        // Serves twice: as the visible caption, which is hidden from screen readers, and as the
        // accessible name of the text area.
        const name = format(texts.section, { number: index + 1 });
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: sections are only edited, never moved
          <li key={index}>
            <p className="mb-1 flex justify-between text-muted text-note tabular-nums">
              <span aria-hidden>{name}</span>
              <span>{format(texts.sectionLength, { count: section.length })}</span>
            </p>
            <TextArea
              aria-label={name}
              value={section}
              className="field-sizing-content min-h-10 text-list leading-relaxed"
              onChange={({ target }) => onChange(sections.with(index, target.value))}
            />
          </li>
        );
      })}
    </ol>
  );
}
