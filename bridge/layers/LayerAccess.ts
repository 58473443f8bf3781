import type { PageChannel } from "../../shared/bridge.ts";

/** What a window's bridge leaves in its page for the layers' script, which is built and loaded apart. */
export interface LayerAccess {
  desktop: PageChannel;
  /** Gets keys, pastes and drags before any listener of the page. */
  hearFirst?: (event: Event) => void;
}
