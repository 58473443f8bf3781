/**
 * Splits the items into lists of at most `most`, in order. With `sizeOf`, the sizes in one list add up to `room` at
 * most; only an item that is larger by itself gets a list of its own.
 */
export function chunksOf<Item>(
  items: readonly Item[],
  most: number,
  room = Infinity,
  sizeOf: (item: Item) => number = () => 0,
): Item[][] {
  const chunks: Item[][] = [];
  let left = 0;
  for (const item of items) {
    const size = sizeOf(item);
    const chunk = chunks.at(-1);
    if (chunk && chunk.length < most && size <= left) chunk.push(item);
    else {
      chunks.push([item]);
      left = room;
    }
    left -= size;
  }
  return chunks;
}
