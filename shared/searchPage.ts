// What the script `bridge/searchPage/` reads from the results page of a search engine for the host.

/** The CSS selectors that find the results in an engine's page. Each list is tried in its order. */
export interface ResultSelectors {
  /** Finds the elements that hold one result each. The other selectors search inside of them. */
  containers: string[];
  link: string[];
  title: string[];
  snippet: string[];
  date: string[];
}

export interface SearchPageContent {
  url: string;
  title: string;
  /** The beginning of the text that the page shows. */
  text: string;
  /** The results on the page. The texts of an entry may be empty, its address is always absolute. */
  entries: SearchEntry[];
  /**
   * False if the entries had to be guessed from the page's headings, since the engine's own containers were not found.
   */
  hasOwnContainers: boolean;
}

export interface SearchEntry {
  title: string;
  url: string;
  snippet: string;
  publishedDate: string;
  sponsored: boolean;
}
