/*
 * Draws the start view: the figure beside a greeting, and a grid of buttons built from FEATURES.
 * It holds no state of its own but reads the chosen feature and the speaking flag from
 * panel.store. A click goes to panel.selectFeature, and the change in the store then redraws the
 * header line and the pressed button. Titles and subtitles are looked up by feature ID, so each
 * entry of FEATURES needs its texts under home.features.
 */
import { ArrowUpRight } from "lucide-react";
import { useStore } from "zustand";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import type { CompactPanel } from "./CompactPanel.ts";
import { FEATURES } from "./features.ts";
import { TavoFigure } from "./TavoFigure.tsx";

export function HomeScreen({ panel }: { panel: CompactPanel }) {
  const { home } = useTexts(compactPanelTexts);
  // Selects a single field, so that other changes in the store do not draw the grid again. While
  // no feature is chosen, the header shows the general hint instead of a title.
  const selected = useStore(panel.store, (state) => state.feature);
  const isSpeaking = useStore(panel.store, (state) => state.speaking);
  // The buttons appear one after another: place * 50 delays the first by 0 ms, the second by 50 ms
  // and the third by 100 ms. The delay follows the place in FEATURES, so a new order there also
  // changes this sequence. The polite live region in the header lets a screen reader announce the
  // choice after a click.
  return (
    <div className="m-auto flex w-full max-w-290 flex-col gap-8 px-8 py-4 short:gap-3 short:py-0">
      <div className="flex items-center gap-8">
        <TavoFigure isSpeaking={isSpeaking} className="w-[clamp(120px,24vmin,260px)] shrink-0 short:w-18" />
        <div className="min-w-0">
          <h1 className="font-semibold text-[40px] leading-tight short:text-[30px]">
            {home.greeting} <span className="text-accent">TAVO</span>
          </h1>
          <p className="mt-2 text-[20px] text-secondary leading-8 short:mt-0">{home.intro}</p>
        </div>
      </div>
      <section className="flex flex-col gap-4 short:gap-3">
        <header className="flex flex-wrap items-baseline justify-between gap-x-6">
          <h2 className="font-semibold text-[22px]">{home.tasksTitle}</h2>
          <p className="text-h2 text-muted" aria-live="polite">
            {selected
              ? format(home.featureSelected, { feature: home.features[selected].title })
              : home.tasksHint}
          </p>
        </header>
        <div className="grid grid-cols-3 gap-4 portrait:grid-cols-2 short:gap-3">
          {FEATURES.map(({ id, icon: Icon }, place) => (
            <button
              key={id}
              type="button"
              aria-pressed={id === selected}
              className={classNames(
                "voice-enter flex items-center gap-4 rounded-dialog border p-5 text-left transition-colors duration-120 short:px-4 short:py-2.5",
                id === selected ? "border-accent bg-accent-soft" : "border-border bg-card hover:bg-hover",
              )}
              style={{ animationDelay: `${place * 50}ms` }}
              onClick={() => panel.selectFeature(id)}
            >
              <span
                className={classNames(
                  "grid size-12 shrink-0 place-items-center rounded-sheet",
                  id === selected ? "bg-accent text-on-accent" : "bg-accent-soft text-accent",
                )}
              >
                <Icon size={24} />
              </span>
              <span className="min-w-0 flex-1">
                <span className="block font-semibold text-[18px] leading-7">{home.features[id].title}</span>
                <span className="block text-body text-secondary">{home.features[id].subtitle}</span>
              </span>
              <ArrowUpRight size={20} className="shrink-0 text-muted short:hidden" />
            </button>
          ))}
        </div>
      </section>
    </div>
  );
}
