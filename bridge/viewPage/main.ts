// Runs in every frame of a web view, in a world of its own: it sees the document, and the page's scripts see
// nothing of it. It tells the host what a picture of the page can't.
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

// A page fills its view then. The key that ends it belongs to the browser's frame, which no key reaches here.
listen<KeyboardEvent>("keydown", ({ key }) => {
  if (key === "Escape" && document.fullscreenElement) void document.exitFullscreen();
});
