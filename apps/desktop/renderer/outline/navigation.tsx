/*
 * Scrolls the outline page to a named place and makes it stand out for a moment, either on a press
 * in the navigation or on a request left in the store. `usePlaces` makes the page ref and the
 * scroll function; `useFocusRequests` and `Navigation` take that function from it. Places are
 * matched by the text in `data-place`, such as `phase-` followed by the id, so the page has to use
 * the same spelling. A name that no element carries scrolls nowhere.
 */
import type { OutlinePhase } from "@tessary/shared-contracts";
import { memo, type RefObject, useCallback, useEffect, useRef, useState } from "react";
import { prefersReducedMotion } from "../kit/motion";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./outline.module.css";
import { phasesOf } from "./working-copy";

const PULSE_MS = 2000;

export interface Places {
  /** Elements in it that carry `data-place` can be scrolled to. */
  page: RefObject<HTMLDivElement | null>;
  /** The place that stands out for a moment. */
  pulseTarget: string | undefined;
  scrollToAnchor: (place: string) => void;
}

export function usePlaces(): Places {
  const page = useRef<HTMLDivElement>(null);
  const timer = useRef(0);
  const [pulseTarget, setPulseTarget] = useState<string>();
  // A timer still running when the page goes away is dropped.
  useEffect(() => () => window.clearTimeout(timer.current), []);

  // It touches refs and a state setter alone, so it stays the same function and neither reruns the
  // focus effect nor renders `Navigation` again.
  const scrollToAnchor = useCallback((place: string) => {
    const places = page.current?.querySelectorAll<HTMLElement>("[data-place]") ?? [];
    const behavior = prefersReducedMotion() ? "auto" : "smooth";
    // Compared in code instead of in the selector, so an id with quotes or brackets needs no
    // escaping.
    [...places].find(({ dataset }) => dataset.place === place)?.scrollIntoView({ behavior, block: "start" });
    setPulseTarget(place);
    // Restarts the time for the new place. With presses at 0 and 1500 ms, the first timer would
    // end the second pulse after 500 ms.
    window.clearTimeout(timer.current);
    timer.current = window.setTimeout(() => setPulseTarget(undefined), PULSE_MS);
  }, []);
  return { page, pulseTarget, scrollToAnchor };
}

/** Shows the place that another part of the window asks for, once. */
export function useFocusRequests(phases: readonly OutlinePhase[], scrollToAnchor: Places["scrollToAnchor"]): void {
  const target = useAppStore((state) => state.outlineFocusTarget);
  const stored = useAppStore((state) => state.creativeFields.outline);
  useEffect(() => {
    if (!target) return;
    const { clearOutlineFocusTarget } = useAppStore.getState();
    if (target.section === "phase") {
      const isTarget = ({ id }: OutlinePhase) => id === target.id;
      // `phases` is what the page shows, `stored` what the store holds. A phase found only in
      // `stored` keeps its request, and the effect runs again when `phases` changes. One found in
      // neither is dropped without scrolling.
      if (phases.some(isTarget)) scrollToAnchor(`phase-${target.id}`);
      // The page has yet to take over the outline that holds it.
      else if (phasesOf(stored).some(isTarget)) return;
    } else {
      // Every section other than a phase or the turning points leads to the core.
      scrollToAnchor(target.section === "turningPoints" ? "turning-points" : "core");
    }
    // A request left in place would scroll the page again at the next change of the phases.
    clearOutlineFocusTarget();
  }, [target, phases, stored, scrollToAnchor]);
}

interface NavigationProps {
  phases: readonly OutlinePhase[];
  scrollToAnchor: Places["scrollToAnchor"];
}

/**
 * Skips rendering while the page changes but the phases and the function stay the same.
 */
export const Navigation = memo(function Navigation({ phases, scrollToAnchor }: NavigationProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <nav className={styles.navigation} aria-label={t("outline.navLabel")}>
      <h3>{t("outline.phases")}</h3>
      {phases.map(({ id, title }, position) => (
        <button key={id} type="button" title={title} onClick={() => scrollToAnchor(`phase-${id}`)}>
          {position + 1}. {title}
        </button>
      ))}
      <h3>{t("outline.navOther")}</h3>
      <button type="button" onClick={() => scrollToAnchor("turning-points")}>
        {t("outline.navTurningPoints")}
      </button>
      <button type="button" onClick={() => scrollToAnchor("notes")}>
        {t("outline.navNotes")}
      </button>
    </nav>
  );
});
