import { Button } from "../kit/button";
import { Notice } from "../kit/notice";
import type { Lookup } from "../locales/translate";

interface LoadFailureProps {
  message: string;
  onRetry: () => void;
  t: Lookup;
}

/** Why something of a job could not be read, and another try. */
export const LoadFailure = ({ message, onRetry, t }: LoadFailureProps) => (
  <Notice
    tone="danger"
    role="alert"
    actions={
      <Button small onClick={onRetry}>
        {t("decon.list.retry")}
      </Button>
    }
  >
    {t("decon.list.error", { message })}
  </Notice>
);
