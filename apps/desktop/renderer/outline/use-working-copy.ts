import { saysTheSame } from "@tessary/shared-contracts";
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { useLatestFlush } from "../store/use-latest-flush";
import { latestChangedPhaseId } from "./active-phase";
import { buildOutline, joinWithStored, phasesOf, toWorkingCopy, type WorkingCopy } from "./working-copy";

export interface OutlineEdits {
  copy: WorkingCopy;
  edit(change: (copy: WorkingCopy) => Partial<WorkingCopy>): void;
  /** Stores what was just typed, before a step that builds on what is stored. */
  flush(): void;
}

/** The author edits a copy of the stored outline. What somebody else stores meanwhile is joined to it. */
export function useWorkingCopy(trackActivePhase: (phaseId: string) => void): OutlineEdits {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [copy, setCopy] = useState(() => toWorkingCopy(storedOutline()));
  /** Several changes can come before the page is drawn again. */
  const latest = useRef(copy);
  /** What this page last stored or took over. */
  const known = useRef({ project: openProject(), outline: storedOutline() });

  const show = useCallback((next: WorkingCopy) => {
    latest.current = next;
    setCopy(next);
  }, []);
  const typed = useLatestFlush<true>(() => {
    const outline = buildOutline(latest.current, known.current.outline, t("outline.newPhase"));
    known.current = { project: openProject(), outline };
    useAppStore.getState().updateField("outline", outline);
  });

  useLayoutEffect(() => {
    const takeOver = () => {
      const { project, outline: before } = known.current;
      const stored = storedOutline();
      if (stored === before && project === openProject()) return;
      known.current = { project: openProject(), outline: stored };
      if (project !== openProject()) {
        typed.drop();
        show(toWorkingCopy(stored));
        return;
      }
      if (saysTheSame(stored, before)) return;
      const changedPhase = latestChangedPhaseId(phasesOf(before), phasesOf(stored));
      if (before && changedPhase !== null) trackActivePhase(changedPhase);
      show(joinWithStored(latest.current, before, stored));
    };
    takeOver();
    // Not by the state of a drawing: a change that is stored and taken back at once would never be seen there.
    return useAppStore.subscribe(takeOver);
  }, [typed, trackActivePhase, show]);

  const edit = useCallback<OutlineEdits["edit"]>(
    (change) => {
      show({ ...latest.current, ...change(latest.current) });
      typed.hold(true);
    },
    [typed, show],
  );
  return { copy, edit, flush: typed.flush };
}

const storedOutline = (): unknown => useAppStore.getState().creativeFields.outline;
const openProject = () => useAppStore.getState().currentProject?.path;
