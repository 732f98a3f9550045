/*
 * Shows the outline's phases as a bar in which those up to the current one are marked as done, and
 * leads to the outline when clicked. Which phase is current is worked out from the outline and the
 * chapters in the store.
 */
import type { Lookup } from "../locales/translate";
import { phasesOf } from "../outline/working-copy";
import { useAppStore } from "../store/use-app-store";
import { currentPhaseIndex } from "./current-phase";
import styles from "./overview.module.css";

/** How far the written chapters reach into the outline. */
export function PhaseProgress({ t }: { t: Lookup }) {
  const phases = phasesOf(useAppStore((state) => state.creativeFields.outline));
  const chapters = useAppStore((state) => state.novelChapters);
  const current = currentPhaseIndex(phases, chapters);
  const phase = phases[current];
  // Without phases the index is -1 and finds nothing, so the section is left out. An index of 1 is
  // shown to the reader as phase 2.
  if (!phase) return null;
  return (
    <section>
      <button type="button" className={styles.phases} onClick={() => useAppStore.getState().setActivePage("outline")}>
        <span className={styles.bar}>
          {phases.map(({ id, title }, position) => (
            <i key={id} title={title} data-done={position <= current} data-current={position === current} />
          ))}
        </span>
        <span>{t("overview.phaseProgress", { current: current + 1, total: phases.length, name: phase.title })}</span>
      </button>
    </section>
  );
}
