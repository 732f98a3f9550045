import type { DeconProductRow } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { useCallback, useEffect, useState } from "react";
import { type DeconProductFilter, deconProductsKey } from "../../store/deconstruction/job-outputs";
import { useAppStore } from "../../store/use-app-store";

export interface Products {
  /** Undefined until they have come. While they are read again, those from before stay. */
  rows: readonly DeconProductRow[] | undefined;
  /** Why they could not be read. */
  error: string | undefined;
  retry: () => void;
}

/** What passes of a job have produced, read while it is wanted, and anew when the job has changed. */
export function useProducts(jobId: string, { pass, passStem }: DeconProductFilter, isWanted: boolean): Products {
  const key = deconProductsKey(jobId, { pass, passStem });
  const stored = useAppStore((state) => state.deconProducts[key]);
  const [last, setLast] = useState({ key, rows: stored });
  if (stored && stored !== last.rows) setLast({ key, rows: stored });
  const [failure, setFailure] = useState<{ key: string; error: string }>();

  const read = useCallback(() => {
    setFailure(undefined);
    useAppStore
      .getState()
      .fetchDeconProducts(jobId, { pass, passStem })
      .catch((reason) => setFailure({ key, error: errorMessage(reason) }));
  }, [jobId, pass, passStem, key]);
  const isMissing = isWanted && !stored;
  useEffect(() => {
    if (isMissing) read();
  }, [isMissing, read]);

  return {
    rows: stored ?? (last.key === key ? last.rows : undefined),
    error: !stored && failure?.key === key ? failure.error : undefined,
    retry: read,
  };
}
