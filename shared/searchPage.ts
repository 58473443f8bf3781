// What the host has read of a search engine's page. `bridge/searchPage/` reads it.

/** CSS selectors, each list tried in its order. */
export interface ResultSelectors {
  /** Elements that hold one result each; the others look inside them. */
  containers: string[];
  link: string[];
  title: string[];
  snippet: string[];
  date: string[];
}

export interface SearchPageContent {
  url: string;
  title: string;
  /** The first of what the page shows. */
  text: string;
  /** Each text may be empty, the address is absolute. */
  entries: SearchEntry[];
  /** The entries come from the engine's own containers, not from the page's headings. */
  hasOwnContainers: boolean;
}

export interface SearchEntry {
  title: string;
  url: string;
  snippet: string;
  publishedDate: string;
  sponsored: boolean;
}
