// Runs in every frame of a web view, in an isolated world: it sees the document, but the page's scripts can't see it.
// It reports to the host what the picture of the page doesn't show, such as its title or the caret.
import type { FrameHelper } from "../../shared/webViews.ts";
import { watchCaret } from "./caret.ts";
import { paste, watchCopies } from "./clipboard.ts";
import { holdsEntries, watchEntries } from "./entries.ts";
import { focusedElement, listen } from "./frame.ts";
import { watchHead } from "./head.ts";
import { watchLinks } from "./links.ts";
import { permitted, watchPermissions } from "./permissions.ts";
import { picked, watchPickers } from "./pickers.ts";
import { watchPointer } from "./pointer.ts";
import { watchPrinting } from "./printing.ts";

const tavoViewHelper: FrameHelper = {
  focusedFrame: () => focusedElement()?.closest("iframe, frame") ?? undefined,
  paste,
  picked,
  permitted,
  holdsEntries,
};
Object.assign(globalThis, { tavoViewHelper });

if (window === window.top) watchHead();
watchLinks();
watchPointer();
watchCaret();
watchCopies();
watchEntries();
watchPickers();
watchPermissions();
watchPrinting();

// Escape ends full screen. In a normal browser its window sees to that, but keys sent to a headless page never reach
// the window.
listen<KeyboardEvent>("keydown", ({ key }) => {
  if (key === "Escape" && document.fullscreenElement) void document.exitFullscreen();
});
