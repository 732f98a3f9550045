import { useCallback, useEffect, useState } from "react";
import type { Lookup } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import type { Tell } from "./change-bridge";

/**
 * What both sections about the agent's files share: their status is read when they are shown, and changed once at a time.
 * `read` has to stay the same function.
 */
export function useStatusSection(read: () => Promise<unknown>, t: Lookup) {
  const [isLoading, setLoading] = useState(true);
  const [isBusy, setBusy] = useState(false);

  const load = useCallback(async () => {
    setLoading(true);
    await read();
    setLoading(false);
  }, [read]);
  useEffect(() => void load(), [load]);

  const tell: Tell = (key, level, values) => useToastStore.getState().showToast(t(key, values), level);
  async function change(work: (tell: Tell) => Promise<unknown>) {
    if (isBusy) return;
    setBusy(true);
    await work(tell);
    setBusy(false);
  }
  return { isLoading, isBusy, load: () => void load(), change };
}
