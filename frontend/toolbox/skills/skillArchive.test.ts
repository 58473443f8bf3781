import { expect, test } from "vitest";
import { readSkillPackage } from "./skillArchive.ts";

/** Only the directory of an archive: it declares files that are not there, so unpacking any of them would fail. */
function archiveOf(count: number, declaredSize: number): Uint8Array {
  const u16 = (value: number) => [value & 255, (value >> 8) & 255];
  const u32 = (value: number) => [...u16(value), ...u16(value >>> 16)];
  const zeros = (length: number) => Array<number>(length).fill(0);
  const directory = Array.from({ length: count }, (_, place) => {
    const name = new TextEncoder().encode(place === 0 ? "SKILL.md" : `${place}.txt`);
    return [
      ...u32(0x02014b50),
      ...zeros(20),
      ...u32(declaredSize),
      ...u16(name.length),
      ...zeros(16),
      ...name,
    ];
  }).flat();
  const end = [u32(0x06054b50), zeros(4), u16(count), u16(count), u32(directory.length), zeros(6)].flat();
  return Uint8Array.from([...directory, ...end]);
}

test.each([
  ["unpacks to more than 200MB", () => archiveOf(11, 19 * 2 ** 20)],
  ["holds more than 5000 files", () => archiveOf(5001, 0)],
  ["exceeds 30MB", () => new Uint8Array(31 * 2 ** 20)],
])("an archive that %s is refused before it is unpacked", async (refusal, make) => {
  await expect(readSkillPackage(make())).rejects.toThrow(refusal);
});
