/** A token takes this many numbers: two hashes, and the place of its latest posting. */
const TOKEN_WIDTH = 3;
/**
 * A posting takes this many numbers: the page's slot, how often the page contains the token, and the place of the
 * token's previous posting.
 */
const POSTING_WIDTH = 3;
/**
 * Postings are stored in blocks of this length, so that none is copied when more come. It is a multiple of
 * `POSTING_WIDTH`, so that no posting lies in two blocks.
 */
const BLOCK_LENGTH = 16_384 * POSTING_WIDTH;
/** Ends a token's chain of postings, where there is no previous one. No posting ever lies at this place. */
const NONE = 0;

/**
 * Records which pages contain each token, and how often. A few thousand pages have a quarter of a million tokens, and
 * filling a `Map` of arrays with those would take longer than reading and parsing the pages. So the numbers lie in flat
 * arrays, and a token is identified by 64 bits of hash.
 */
export class PostingLists {
  #tokens: Int32Array;
  #tokenCount = 0;
  readonly #blocks = [new Int32Array(BLOCK_LENGTH)];
  #end = POSTING_WIDTH;
  /** `#find` returns only a token's place, and leaves the token's two hashes here, for `#add` to store. */
  #firstHash = 0;
  #secondHash = 0;

  /**
   * `expectedCharacters` is the length of the texts that will be added. Room for their tokens is made at once, because
   * making it later would hold up the event loop.
   */
  constructor(expectedCharacters = 0) {
    this.#tokens = new Int32Array(2 ** Math.ceil(Math.log2(1024 + expectedCharacters / 8)) * TOKEN_WIDTH);
  }

  /** The place at which the postings of the next page will begin. */
  get end(): number {
    return this.#end;
  }

  /**
   * Adds the tokens of a page. A long page is added by several calls, which all pass the place where its postings
   * begin.
   */
  addPage(slot: number, tokens: readonly string[], pageStart = this.#end): void {
    for (const token of tokens) this.#add(token, slot, pageStart);
  }

  /** If the token's latest posting lies at `pageStart` or later, it belongs to this page, and only its count grows. */
  #add(token: string, slot: number, pageStart: number): void {
    const place = this.#find(token);
    const latest = this.#tokens[place + 2] as number;
    if (latest >= pageStart) {
      const block = this.#blockOf(latest);
      const count = (latest % BLOCK_LENGTH) + 1;
      block[count] = (block[count] as number) + 1;
      return;
    }
    const offset = this.#end % BLOCK_LENGTH;
    if (offset === 0) this.#blocks.push(new Int32Array(BLOCK_LENGTH));
    const block = this.#blockOf(this.#end);
    block[offset] = slot;
    block[offset + 1] = 1;
    block[offset + 2] = latest;
    this.#put(place, this.#firstHash, this.#secondHash, this.#end);
    this.#end += POSTING_WIDTH;
    if (latest === NONE && ++this.#tokenCount * TOKEN_WIDTH * 2 > this.#tokens.length) this.#growTokens();
  }

  forEach(token: string, visit: (slot: number, count: number) => void): void {
    for (let at = this.#tokens[this.#find(token) + 2] as number; at !== NONE; ) {
      const block = this.#blockOf(at);
      const offset = at % BLOCK_LENGTH;
      visit(block[offset] as number, block[offset + 1] as number);
      at = block[offset + 2] as number;
    }
  }

  #blockOf(posting: number): Int32Array {
    return this.#blocks[Math.floor(posting / BLOCK_LENGTH)] as Int32Array;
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

  /** Where the token stands in `#tokens`, or the free place where it belongs. */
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
}
