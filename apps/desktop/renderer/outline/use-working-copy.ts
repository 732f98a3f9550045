import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { useLatestFlush } from "../store/use-latest-flush";
import { latestChangedPhaseId } from "./active-phase";
import { stableJson } from "./stable-json";
import { buildOutline, phasesOf, toWorkingCopy, type WorkingCopy } from "./working-copy";

export interface OutlineEdits {
  copy: WorkingCopy;
  edit(change: (copy: WorkingCopy) => Partial<WorkingCopy>): void;
  /** Stores what was just typed, before a step that builds on what is stored. */
  flush(): void;
}

/** The author edits a copy of the stored outline. It is stored whole, and gives way to what somebody else stored. */
export function useWorkingCopy(trackActivePhase: (phaseId: string) => void): OutlineEdits {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [copy, setCopy] = useState(() => toWorkingCopy(storedOutline()));
  /** Several changes can come before the page is drawn again. */
  const latest = useRef(copy);
  /** What this page last stored or took over. */
  const known = useRef(storedOutline());

  const show = useCallback((next: WorkingCopy) => {
    latest.current = next;
    setCopy(next);
  }, []);
  const typed = useLatestFlush<WorkingCopy>((changed) => {
    const outline = buildOutline(changed, known.current, t("outline.newPhase"));
    known.current = outline;
    useAppStore.getState().updateField("outline", outline);
  });

  useLayoutEffect(() => {
    const takeOver = () => {
      const before = known.current;
      const stored = storedOutline();
      if (stored === before) return;
      known.current = stored;
      if (stableJson(stored) === stableJson(before)) return;
      typed.drop();
      const changedPhase = latestChangedPhaseId(phasesOf(before), phasesOf(stored));
      if (before && changedPhase !== null) trackActivePhase(changedPhase);
      show(toWorkingCopy(stored));
    };
    takeOver();
    // Not by the state of a drawing: a change that is stored and taken back at once would never be seen there.
    return useAppStore.subscribe(takeOver);
  }, [typed, trackActivePhase, show]);

  const edit = useCallback<OutlineEdits["edit"]>(
    (change) => {
      show({ ...latest.current, ...change(latest.current) });
      typed.hold(latest.current);
    },
    [typed, show],
  );
  return { copy, edit, flush: typed.flush };
}

const storedOutline = (): unknown => useAppStore.getState().creativeFields.outline;
