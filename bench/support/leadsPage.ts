// A page with only the table of companies. `bench/prospecting.bench.ts` measures it.
import "../../frontend/styles/main.css";
import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { useLeadPageStore } from "../../frontend/leads/leadPageStore.ts";
import { LeadCompanyTable } from "../../frontend/leads/list/LeadCompanyTable.tsx";
import { selectionOf } from "../../frontend/leads/list/selection.ts";
import type { CompanyListItem } from "../../shared/leads/companies.ts";

const STEPS = 30;

const element = document.getElementById("root") as HTMLElement;
element.style.display = "flex";
const root = createRoot(element);

/** Milliseconds for one step and its layout, in a table of `count` rows that are all selected. */
async function measure(action: "scroll" | "tick", sample: CompanyListItem[], count: number): Promise<number> {
  // The sample is repeated until there are `count` rows, so it must not be empty. New ids keep the
  // copies distinct for the selection.
  const companies = Array.from({ length: count }, (_, index) => ({
    ...(sample[index % sample.length] as CompanyListItem),
    id: String(index),
  }));
  const selection = selectionOf(companies.map(({ id }) => id));
  // Renders synchronously, because the scroller is read from the DOM right afterwards. The new key
  // mounts a fresh table, without the scroll position of an earlier measurement.
  flushSync(() => {
    useLeadPageStore.setState(({ companyFilters }) => ({
      companies,
      total: count,
      selection,
      loadedFilters: companyFilters,
    }));
    root.render(createElement(LeadCompanyTable, { key: performance.now() }));
  });
  const scroller = element.firstElementChild as HTMLElement;
  let spent = 0;
  for (let step = 1; step <= STEPS; step++) {
    // Starts each step in a new frame, so that waiting for it is not timed.
    await new Promise(requestAnimationFrame);
    const start = performance.now();
    if (action === "tick") flushSync(() => scroller.querySelector<HTMLElement>("li input")?.click());
    else {
      scroller.scrollTop = step * 150;
      // The browser would send its own scroll event only later, outside the timed part.
      scroller.dispatchEvent(new Event("scroll"));
    }
    // Reading the box forces the layout now, so that its cost is counted.
    scroller.getBoundingClientRect();
    spent += performance.now() - start;
  }
  return spent / STEPS;
}

// A module's functions are not global by themselves.
Object.assign(window, { measure });
