import { Component, type ErrorInfo, type ReactNode } from "react";
import { getI18n } from "../i18n/language.ts";
import { createLogger } from "../logging/logger.ts";
import { Button } from "./Button.tsx";
import { EmptyState } from "./EmptyState.tsx";

const MAX_MESSAGE_CHARACTERS = 100;

const log = createLogger("ErrorBoundary");

interface ErrorBoundaryProps {
  children: ReactNode;
  /** Draws what is shown instead of the failed part. Without it, that is a message with a retry button. */
  fallback?: (retry: () => void, error: unknown) => ReactNode;
}

/** Catches an error that is thrown while its children render, so that the rest of the screen stays. */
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
