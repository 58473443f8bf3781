/**
 * The items in order, at most `most` in each list. With `sizeOf`, those of a list are no larger than `room` together,
 * unless one is so by itself.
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
