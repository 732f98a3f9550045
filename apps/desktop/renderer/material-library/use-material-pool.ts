import type { MaterialSummary } from "@tessary/shared-contracts";
import { useCallback, useEffect, useRef, useState } from "react";
import { loadMaterialPool } from "../store/materials/material-pool";
import { useAppStore } from "../store/use-app-store";

/** The materials of the library and of the open project. Null until they have come, and empty when they cannot be read. */
export function useMaterialPool() {
  const projectId = useAppStore((state) => state.currentProject?.projectId);
  const [pool, setPool] = useState<readonly MaterialSummary[] | null>(null);
  const lastLoad = useRef<Promise<unknown>>(undefined);

  const reload = useCallback(async () => {
    const load = loadMaterialPool(useAppStore.desktop, projectId).catch(() => []);
    lastLoad.current = load;
    const materials = await load;
    if (lastLoad.current === load) setPool(materials);
  }, [projectId]);
  useEffect(() => void reload(), [reload]);
  return { pool, reload };
}
