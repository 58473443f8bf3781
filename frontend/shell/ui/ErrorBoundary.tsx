import { Component, type ErrorInfo, type ReactNode } from "react";
import { getI18n } from "../i18n/language.ts";
import { createLogger } from "../logging/logger.ts";
import { Button } from "./Button.tsx";
import { EmptyState } from "./EmptyState.tsx";

const MAX_MESSAGE_CHARACTERS = 100;

const log = createLogger("ErrorBoundary");

interface ErrorBoundaryProps {
  children: ReactNode;
  /** What stands in the place of a part that could not be drawn; by default a notice that fills it. */
  fallback?: (retry: () => void, error: unknown) => ReactNode;
}

/** Keeps a failure in drawing one part of a screen from taking the rest with it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    log.error("A part of the page could not be drawn", { error, componentStack });
  }

  override render() {
    const { children, fallback = renderNotice } = this.props;
    const { failure } = this.state;
    return failure ? fallback(() => this.setState({ failure: undefined }), failure.error) : children;
  }
}

function renderNotice(retry: () => void, error: unknown): ReactNode {
  const { errorBoundary, common } = getI18n();
  const message = error instanceof Error ? error.message : "";
  return (
    <EmptyState
      title={errorBoundary.renderError}
      hint={message.slice(0, MAX_MESSAGE_CHARACTERS) || errorBoundary.unknownError}
      action={
        <Button variant="outline" onClick={retry}>
          {common.retry}
        </Button>
      }
    />
  );
}
