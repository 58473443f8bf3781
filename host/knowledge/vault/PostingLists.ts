/** Of a token: two hashes, and where its latest posting is. */
const TOKEN_WIDTH = 3;
/** Of a posting: the page's slot, how often the page holds the token, and where the posting before it is. */
const POSTING_WIDTH = 3;
/** No posting lies here. */
const NONE = 0;

/**
 * Which pages hold each token, and how often. A few thousand pages have a quarter of a million tokens; a `Map` of
 * arrays takes longer to fill with them than the pages take to read and parse. So the numbers lie in two flat
 * arrays, and a token is known by 64 bits of hash.
 */
export class PostingLists {
  #tokens = new Int32Array(1024 * TOKEN_WIDTH);
  #tokenCount = 0;
  #postings = new Int32Array(1024 * POSTING_WIDTH);
  #end = POSTING_WIDTH;
  /** Of the token that was looked for last. */
  #firstHash = 0;
  #secondHash = 0;

  addPage(slot: number, tokens: readonly string[]): void {
    const start = this.#end;
    for (const token of tokens) this.#add(token, slot, start);
  }

  /** The postings from `pageStart` on are this page's. */
  #add(token: string, slot: number, pageStart: number): void {
    const place = this.#find(token);
    const latest = this.#tokens[place + 2] as number;
    if (latest >= pageStart) {
      this.#postings[latest + 1] = (this.#postings[latest + 1] as number) + 1;
      return;
    }
    if (this.#end === this.#postings.length) this.#growPostings();
    this.#postings[this.#end] = slot;
    this.#postings[this.#end + 1] = 1;
    this.#postings[this.#end + 2] = latest;
    this.#put(place, this.#firstHash, this.#secondHash, this.#end);
    this.#end += POSTING_WIDTH;
    if (latest === NONE && ++this.#tokenCount * TOKEN_WIDTH * 2 > this.#tokens.length) this.#growTokens();
  }

  forEach(token: string, visit: (slot: number, count: number) => void): void {
    const postings = this.#postings;
    for (
      let at = this.#tokens[this.#find(token) + 2] as number;
      at !== NONE;
      at = postings[at + 2] as number
    ) {
      visit(postings[at] as number, postings[at + 1] as number);
    }
  }

  #find(token: string): number {
    let first = 0x811c9dc5 | 0;
    let second = token.length;
    for (let at = 0; at < token.length; at++) {
      const code = token.charCodeAt(at);
      first = Math.imul(first ^ code, 0x01000193);
      second = Math.imul(second ^ (second >>> 15) ^ code, 0x2c1b3c6d);
    }
    this.#firstHash = first;
    this.#secondHash = second;
    return this.#placeOf(first, second);
  }

  /** Where the token is, or the free place where it belongs. */
  #placeOf(first: number, second: number): number {
    const tokens = this.#tokens;
    const mask = tokens.length / TOKEN_WIDTH - 1;
    for (let index = (first ^ (second >>> 11)) & mask; ; index = (index + 1) & mask) {
      const place = index * TOKEN_WIDTH;
      if (tokens[place + 2] === NONE || (tokens[place] === first && tokens[place + 1] === second))
        return place;
    }
  }

  #put(place: number, first: number, second: number, latest: number): void {
    this.#tokens[place] = first;
    this.#tokens[place + 1] = second;
    this.#tokens[place + 2] = latest;
  }

  #growTokens(): void {
    const old = this.#tokens;
    this.#tokens = new Int32Array(old.length * 2);
    for (let place = 0; place < old.length; place += TOKEN_WIDTH) {
      const [first, second, latest] = [
        old[place] as number,
        old[place + 1] as number,
        old[place + 2] as number,
      ];
      if (latest !== NONE) this.#put(this.#placeOf(first, second), first, second, latest);
    }
  }

  #growPostings(): void {
    const grown = new Int32Array(this.#postings.length * 2);
    grown.set(this.#postings);
    this.#postings = grown;
  }
}
