import { Component, type ReactNode, type RefObject } from "react";
import { semanticScrollAnchorController as anchors } from "./SemanticScrollAnchorController.ts";

interface KeptPlaceProps {
  containerRef: RefObject<HTMLElement | null>;
  /** Any value that changes when rows are added at the top, such as the first row's id. */
  firstRow: unknown;
  children: ReactNode;
}

type Snapshot = ReturnType<typeof anchors.capture>;

/**
 * Keeps the visible rows in their place when older ones are added above them. This is a class component, since only
 * those can measure the page just before it changes.
 */
export class KeptPlace extends Component<KeptPlaceProps> {
  override getSnapshotBeforeUpdate({ firstRow }: KeptPlaceProps): Snapshot | null {
    const { containerRef, firstRow: next } = this.props;
    return (firstRow !== next && containerRef.current && anchors.capture(containerRef.current)) || null;
  }

  override componentDidUpdate(_properties: KeptPlaceProps, _state: unknown, snapshot: Snapshot | null): void {
    const { current: container } = this.props.containerRef;
    if (container && snapshot) anchors.restore(container, snapshot);
  }

  override render(): ReactNode {
    return this.props.children;
  }
}
