import type { PageChannel } from "../../shared/bridge.ts";

/** What `bridge/window.ts` leaves in a window's page for `bridge/layers/`, whose script is loaded later. */
export interface LayerAccess {
  desktop: PageChannel;
  /** Gets the events of keys, pastes and drags before any listener of the page. */
  hearFirst?: (event: Event) => void;
}
