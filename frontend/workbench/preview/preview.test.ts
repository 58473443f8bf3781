/*
 * Checks the path helpers against tables of examples, and the refresh coordinator against fake
 * timers and a scripted probe, so that no real file or waiting is involved. The tests of the
 * coordinator share `follow`, which collects what it reports. The editor's line breaks are tested
 * on real CodeMirror states without a view.
 */
import { EditorState } from "@codemirror/state";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { changedPart } from "../viewers/code/changedPart.ts";
import { keepLineBreaks, lineBreakOf } from "../viewers/code/lineBreaks.ts";
import { placeBeside } from "../viewers/placeBeside.ts";
import type { FileVersion } from "./fileVersion.ts";
import { PreviewFileRefreshCoordinator } from "./PreviewFileRefreshCoordinator.ts";
import { getRendererType } from "./rendererType.ts";

// Only the last extension counts, in any case, and a dot in a folder's name is none. The data
// address stays an image despite its ending, because it is recognised before extensions are looked
// at.
test.each([
  ["C:\\报价\\OFFER.MD", "markdown"],
  ["/v1.2/README", "code"],
  ["backup.tar.gz", "code"],
  ["talk.ppt", "pptx"],
  ["IMG_2041.HEIC", "unsupported"],
  ["data:image/png;base64,AA.pdf", "image"],
])("%s is shown as %s", (path, type) => {
  expect(getRendererType(path)).toBe(type);
});

describe("a file that is being written", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  const path = "/work/report.md";
  const version = (size: number): FileVersion => ({ size, mtime: String(size) });

  /** What is reported of a file that has these sizes one after another, and then the last one for good. */
  function follow(...sizes: (number | undefined)[]) {
    const reports: (number | undefined)[] = [];
    const probe = async () => {
      const size = sizes.length > 1 ? sizes.shift() : sizes[0];
      return size === undefined ? undefined : version(size);
    };
    const coordinator = new PreviewFileRefreshCoordinator(path, probe, (found) => reports.push(found?.size));
    return { reports, coordinator };
  }

  test("is reported once after a burst, however the events name it", async () => {
    const { reports, coordinator } = follow(7);
    // One event names the file, one has overflowed and names nothing, and one spells the path with
    // extra slashes. They come 100 ms apart and must lead to a single report.
    for (const event of [
      { overflow: false, paths: [path] },
      { overflow: true, paths: [] },
      { overflow: false, paths: ["/work/other.md", "/work//report.md/"] },
    ]) {
      coordinator.notify(event);
      await vi.advanceTimersByTimeAsync(100);
    }
    await vi.advanceTimersByTimeAsync(5000);
    // An event that names only another file must not add a second 7.
    coordinator.notify({ overflow: false, paths: ["/work/other.md"] });
    await vi.advanceTimersByTimeAsync(5000);
    expect(reports).toEqual([7]);
  });

  // In the first row the two equal sizes 3 and 3 end the probing before 9 is reached. In the
  // second no neighbours match, so 5 is reported although 6 and 7 would follow.
  test.each([
    ["once it holds still", [1, 2, 3, 3, 9], 3],
    ["though it never does", [1, 2, 3, 4, 5, 6, 7], 5],
    ["as gone", [1, undefined], undefined],
  ])("is reported %s", async (_, sizes, reported) => {
    const { reports, coordinator } = follow(...sizes);
    coordinator.notify({ overflow: true, paths: [] });
    await vi.advanceTimersByTimeAsync(5000);
    expect(reports).toEqual([reported]);
  });

  test("is not reported to a panel that has left it, nor before a newer event has settled", async () => {
    const { reports, coordinator } = follow(1, 2, 2);
    coordinator.notify({ overflow: true, paths: [] });
    await vi.advanceTimersByTimeAsync(200);
    coordinator.notify({ overflow: true, paths: [] });
    // Now 340 ms have passed since the first event, but only 140 ms since the second, which is too
    // soon for a report.
    await vi.advanceTimersByTimeAsync(140);
    expect(reports).toEqual([]);
    coordinator.dispose();
    await vi.advanceTimersByTimeAsync(5000);
    expect(reports).toEqual([]);
  });
});

// The second argument is the outer limit: `../a.png` leaves the document's folder but stays in
// /work, while `../../secret.png` climbs out of it and gives nothing.
test.each([
  ["pictures/a%20b.png?v=2", "/work/docs/pictures/a b.png"],
  ["../a.png", "/work/a.png"],
  ["/work/a.png", "/work/a.png"],
  ["../../secret.png", undefined],
  ["//server/share/a.png", undefined],
  ["\\\\server\\share\\a.png", undefined],
  ["https://example.com/a.png", undefined],
  ["#terms", undefined],
])("a document in /work/docs that names %s means %s", (target, place) => {
  expect(placeBeside("/work/docs/offer.md", "/work", target)).toBe(place);
});

test.each(["a\r\nb\r\n", "a\rb", "a\nb", "a\r\nb\nc\r\n", "a\n\rb"])(
  "the editor gives %j back as it was, and takes another text in its place",
  (text) => {
    const create = (doc: string) =>
      EditorState.create({ doc, extensions: keepLineBreaks(lineBreakOf(text)) });
    const state = create(text);
    expect(state.sliceDoc()).toBe(text);
    // `toText` splits the string by the line separator of this state, so both documents are cut
    // into lines in the same way.
    const other = state.toText(`${text}报价${text}`);
    expect(state.update({ changes: changedPart(state.doc, other) }).state.doc.eq(other)).toBe(true);
  },
);
