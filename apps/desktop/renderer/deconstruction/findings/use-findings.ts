import { DECON_CRAFT_DIMENSION_IDS, type DeconJob, errorMessage } from "@tessary/shared-contracts";
import { useCallback, useEffect, useState } from "react";
import { deconProductsKey } from "../../store/deconstruction/job-outputs";
import { useAppStore } from "../../store/use-app-store";
import { type DimensionFindings, findingsByDimension } from "./findings";

interface Findings {
  /** Those that have come so far. */
  found: readonly DimensionFindings[];
  isComplete: boolean;
  /** Why the others could not be read. */
  error?: string;
}

const NONE_YET: Findings = { found: [], isComplete: false };

/** What a job has found, read one dimension after the other: all that a long book yields would hold up the window. */
export function useFindings({ jobId, dimensions }: Pick<DeconJob, "jobId" | "dimensions">) {
  const [findings, setFindings] = useState(NONE_YET);
  const [attempt, setAttempt] = useState(0);
  const wanted = DECON_CRAFT_DIMENSION_IDS.filter((id) => dimensions.includes(id))
    .sort()
    .join();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt begins anew
  useEffect(() => {
    let isWanted = true;
    async function read() {
      let found: DimensionFindings[] = [];
      for (const dimension of wanted.split(",")) {
        const rows = await productsOf(jobId, `p4:${dimension}`);
        if (!isWanted) return;
        found = [...found, ...findingsByDimension(rows)];
        setFindings({ found, isComplete: false });
      }
      setFindings({ found, isComplete: true });
    }
    setFindings(NONE_YET);
    read().catch(
      (reason) => isWanted && setFindings(({ found }) => ({ found, isComplete: false, error: errorMessage(reason) })),
    );
    return () => {
      isWanted = false;
    };
  }, [jobId, wanted, attempt]);
  return { ...findings, retry: useCallback(() => setAttempt((count) => count + 1), []) };
}

async function productsOf(jobId: string, pass: string) {
  const { deconProducts, fetchDeconProducts } = useAppStore.getState();
  return deconProducts[deconProductsKey(jobId, { pass })] ?? fetchDeconProducts(jobId, { pass });
}
