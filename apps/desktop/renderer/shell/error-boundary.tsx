import { Component, type ErrorInfo, Fragment, type ReactNode } from "react";
import { Button } from "../kit/button";
import { FailedState } from "../kit/empty-state";
import { errorText } from "../locales/error-text";
import { translate } from "../locales/translate";
import { useAppStore } from "../store/use-app-store";
import styles from "./error-boundary.module.css";

interface ErrorBoundaryProps {
  children: ReactNode;
}

interface ErrorBoundaryState {
  hasError: boolean;
  error: unknown;
  /** The generation of what is shown: another number builds it anew. */
  resetKey: number;
}

/** Shows what went wrong in place of a pane that could not be drawn; everything around it goes on. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { hasError: false, error: undefined, resetKey: 0 };

  static getDerivedStateFromError(error: unknown): Partial<ErrorBoundaryState> {
    return { hasError: true, error };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    const stack = error instanceof Error ? error.stack : undefined;
    useAppStore.desktop.writeLog({
      level: "error",
      message: messageOf(error) || "Unhandled renderer error",
      meta: { stack, componentStack },
    });
  }

  override render() {
    const { hasError, error, resetKey } = this.state;
    if (!hasError) return <Fragment key={resetKey}>{this.props.children}</Fragment>;
    return (
      <FailedState
        className={styles.failed}
        title={text("errorBoundary.title")}
        text={errorText(messageOf(error), text) || text("errorBoundary.message")}
        actions={
          <>
            <Button
              primary
              onClick={() => this.setState({ hasError: false, error: undefined, resetKey: resetKey + 1 })}
            >
              {text("errorBoundary.tryAgain")}
            </Button>
            <Button onClick={() => window.location.reload()}>{text("errorBoundary.reload")}</Button>
          </>
        }
      />
    );
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error ?? ""));

/** Without a hook: the boundary also stands in for a tree whose hooks have failed. */
const text = (key: string) => translate(useAppStore.getState().resolvedLocale, key);
