import { useCallback, useEffect, useState } from "react";
import { createLatestRequest } from "../../store/latest-request";
import { useAppStore } from "../../store/use-app-store";
import { currentProjects } from "./refresh-projects";

/** Brings the shelf up to date when it is first shown, and whenever the author asks. */
export function useProjectRefresh() {
  const [requests] = useState(createLatestRequest);
  const [refreshing, setRefreshing] = useState(false);

  const refresh = useCallback(
    () =>
      requests.join("", async (isNewest) => {
        setRefreshing(true);
        const { recentProjects, replaceRecentProjects } = useAppStore.getState();
        const projects = await currentProjects(useAppStore.desktop, recentProjects);
        if (!isNewest()) return;
        replaceRecentProjects(projects);
        setRefreshing(false);
      }),
    [requests],
  );
  /** The list has changed: what is being gathered is out of date. */
  const invalidateRefresh = useCallback(() => {
    requests.supersede();
    setRefreshing(false);
  }, [requests]);

  useEffect(() => {
    void refresh();
    return invalidateRefresh;
  }, [refresh, invalidateRefresh]);

  return { refreshing, refresh, invalidateRefresh };
}
