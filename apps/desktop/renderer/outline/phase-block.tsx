/*
 * Draws one phase as a draggable card: a head with its number, title and counts, its editable
 * texts while it is open, and its episodes below. Whether it is open is local state that only
 * starts from the caller's choice, whereas the texts come from the phase and go back as patches
 * through update. Heads far down the list are held back in the first render, and an effect then
 * lets them appear. The chapter field is read by chapterCount, which yields a whole number or
 * nothing.
 */
import type { OutlinePhase } from "@tessary/shared-contracts";
import { startTransition, useEffect, useState } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { Card } from "../kit/card";
import { Field } from "../kit/field";
import { FormGrid } from "../kit/form";
import { Icon } from "../kit/icon";
import { InPlaceInput } from "../kit/in-place";
import { TextArea } from "../kit/text-area";
import { TextInput } from "../kit/text-input";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./outline.module.css";
import { PhaseEpisodes } from "./phase-episodes";
import { countPhaseScenes, numOrZero } from "./phase-scenes";
import { PolishedField, useIsOutlineLocked } from "./polish";
import type { DragHandlers } from "./reorder-by-drag";

/**
 * Each name is a property of the phase. One that is absent is passed on as an empty string, which
 * keeps the text area controlled.
 */
const PROPERTIES = [
  { name: "goal", labelKey: "outline.phaseGoal" },
  { name: "antagonist", labelKey: "outline.phaseAntagonist" },
  { name: "climax", labelKey: "outline.phaseClimax" },
  { name: "hook", labelKey: "outline.phaseHook" },
] as const;

/** Below an open phase, a screen shows no more. The lines of the others follow, and their places are there before. */
const PHASES_AT_FIRST = 8;

interface PhaseBlockProps {
  phase: OutlinePhase;
  /** From 0. */
  position: number;
  /** How it is first shown. After that, only the author opens and closes it. */
  initiallyOpen: boolean;
  isHighlighted: boolean;
  /**
   * Takes only the changed properties; the caller knows which phase is meant and merges them into
   * it.
   */
  update(patch: Partial<OutlinePhase>): void;
  remove(): void;
  drag: DragHandlers;
}

export function PhaseBlock(props: PhaseBlockProps) {
  const { phase, position, initiallyOpen, isHighlighted, update, remove, drag } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLocked = useIsOutlineLocked();
  // Scenes are counted from the scene graph, while the chapters below are the author's own
  // estimate, so the two badges need not match.
  const scenes = useAppStore((state) => countPhaseScenes(state.creativeFields.scene_graph, phase.id));
  const [isOpen, setIsOpen] = useState(initiallyOpen);
  // Positions 0 to 7 have their head at once; a closed phase at position 8 waits for the effect,
  // but an open one at position 20 does not. As a transition, that second step can be interrupted
  // by more urgent input.
  const [isDrawn, setIsDrawn] = useState(initiallyOpen || position < PHASES_AT_FIRST);
  // In a step of its own: the episodes of the open phase follow, too.
  useEffect(() => startTransition(() => setIsDrawn(true)), []);
  // An estimate of 0 shows no badge, though the field in the open phase still displays the 0.
  const chapters = numOrZero(phase.estimated_chapters);
  const sceneCount = t("outline.actualScenes", { count: scenes });

  // The button in the head has no handler: its click, also when it comes from the keyboard,
  // bubbles up to the header, which toggles. The title input stops its own clicks, or placing the
  // cursor there would open or close the phase. PhaseEpisodes stands outside the part for open
  // phases because unmounting it would lose its state.
  return (
    <Card {...drag} as="section" className={styles.phase} data-place={`phase-${phase.id}`} data-pulse={isHighlighted}>
      {isDrawn && (
        // biome-ignore lint/a11y/noStaticElementInteractions: the button in it serves the keyboard
        <header className={styles.phaseHead} onClick={() => setIsOpen(!isOpen)}>
          <Icon name="drag_indicator" small className={styles.grip} />
          <button type="button" aria-expanded={isOpen} aria-label={phase.title}>
            <Icon name={isOpen ? "expand_more" : "chevron_right"} />
          </button>
          <span className={styles.number}>{position + 1}</span>
          <InPlaceInput
            value={phase.title}
            aria-label={t("outline.phaseTitle")}
            placeholder={t("outline.phaseTitle")}
            readOnly={isLocked}
            onChange={(event) => update({ title: event.target.value })}
            onClick={(event) => event.stopPropagation()}
          />
          {chapters > 0 && <Badge icon="menu_book">{chapters}</Badge>}
          {scenes > 0 && (
            <span title={sceneCount} className={styles.scenes}>
              <Badge icon="movie">{sceneCount}</Badge>
            </span>
          )}
        </header>
      )}
      {isOpen && (
        <>
          <FormGrid className={styles.pairs}>
            {PROPERTIES.map(({ name, labelKey }) => (
              <PolishedField
                key={name}
                label={t(labelKey)}
                fullName={t("outline.fieldOfPhase", { field: t(labelKey), n: position + 1, phase: phase.title })}
                value={phase[name] ?? ""}
              >
                <TextArea
                  rows={1}
                  value={phase[name] ?? ""}
                  placeholder="—"
                  readOnly={isLocked}
                  onValueChange={(text) => update({ [name]: text })}
                />
              </PolishedField>
            ))}
          </FormGrid>
          <div className={styles.phaseFoot}>
            <Field label={t("outline.estimatedChapters")}>
              <TextInput
                type="number"
                min={0}
                value={phase.estimated_chapters ?? ""}
                placeholder="—"
                readOnly={isLocked}
                onValueChange={(text) => update({ estimated_chapters: chapterCount(text) })}
              />
            </Field>
            <Button quiet danger small icon="delete" disabled={isLocked} onClick={remove}>
              {t("outline.removePhase")}
            </Button>
          </div>
        </>
      )}
      <PhaseEpisodes phase={phase} isShown={isOpen} />
    </Card>
  );
}

/** Undefined while the field is empty or holds no number. */
export function chapterCount(text: string): number | undefined {
  // Number turns an empty or blank text into 0, so the next line checks the trimmed text as well;
  // otherwise clearing the field would store 0. "12.7" gives 12, "-3" gives 0, and "abc" gives
  // undefined.
  const count = Number(text);
  return text.trim() && Number.isFinite(count) ? Math.max(0, Math.trunc(count)) : undefined;
}
