import sharp from "sharp";
import { expect, test } from "vitest";
import { Folder } from "../../../../e2e/knowledge/knowledgeFiles.ts";
import { embedPictures } from "./embedPictures.ts";

test.each([
  "Müller's & Söhne 50%.png",
  "Müller's &amp; Söhne 50%.png",
  "M%C3%BCller%E2%80%99s%20%26%20S%C3%B6hne%2050%25.png",
  "M%C3%BCller's%20%26%20S%C3%B6hne%2050%25.png",
])("a page has the picture that it names %s", async (source) => {
  const lamp = sharp({ create: { width: 1, height: 1, channels: 3, background: "orange" } });
  const folder = Folder.temporary({ "Müller’s & Söhne 50%.png": await lamp.png().toBuffer() });
  expect(await embedPictures(`<img src="${source}">`, folder.path)).toMatch(/^<img src="data:image\/png/);
});
