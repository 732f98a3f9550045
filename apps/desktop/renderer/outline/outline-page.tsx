/*
 * Renders the outline editor: a skeleton until the project document is hydrated, then the story
 * core, the phases and the auxiliary notes over one shared working copy. The sections show their
 * values from that copy and send changes back through the same edit function, as a callback
 * returning only the fields to replace. Adding, patching and removing phases builds on the latest
 * copy handed to that callback, not on the rendered one. The active phase is tracked beside the
 * copy, and the pulse target from usePlaces tells which place is marked as highlighted.
 */
import type { OutlinePhase } from "@tessary/shared-contracts";
import { lazy, memo, useEffect } from "react";
import { Button } from "../kit/button";
import { Field } from "../kit/field";
import { FormGrid, wholeLine } from "../kit/form";
import { Page } from "../kit/page";
import { TextArea } from "../kit/text-area";
import { TextInput } from "../kit/text-input";
import { useI18n } from "../locales/use-i18n";
import { PageSkeleton } from "../shell/page-skeleton";
import { randomLetters } from "../store/random-letters";
import { useAppStore } from "../store/use-app-store";
import { useActivePhase, useChangedEpisodes } from "./active-phase";
import { Navigation, useFocusRequests, usePlaces } from "./navigation";
import styles from "./outline.module.css";
import { OutlineToggle } from "./outline-toggle";
import { PhaseBlock } from "./phase-block";
import { PolishedField, useIsOutlineLocked } from "./polish";
import { useDragReorder } from "./reorder-by-drag";
import { Toolbar } from "./toolbar";
import { Constraints, TurningPoints } from "./turning-points";
import { type OutlineEdits, useWorkingCopy } from "./use-working-copy";
import type { OutlineText } from "./working-copy";

// The largest part of the page, for notes that are closed at first: it follows when the page stands.
const fetchEditor = () => import("../rich-text/rich-text-editor");
/**
 * React's lazy wants a module with a default export, so the named one is wrapped. Because the
 * import goes through fetchEditor, the early fetch in Auxiliary and the first real use share one
 * loaded module.
 */
const RichTextEditor = lazy(async () => ({ default: (await fetchEditor()).RichTextEditor }));

/**
 * Three phases still go without the navigation; the fourth brings it.
 */
const MAX_PHASES_WITHOUT_NAVIGATION = 3;
const PHASE_ID_LENGTH = 8;

/** The story's core, its phases with their episodes, and the notes about it. */
export function OutlineEditor() {
  // The check sits in a component of its own so that the hooks of Outline, the working copy among
  // them, first run when the document is there.
  const isReady = useAppStore((state) => state.projectDocumentHydrated);
  return isReady ? <Outline /> : <PageSkeleton />;
}

function Outline() {
  const { activePhase, trackActivePhase } = useActivePhase();
  // The tracker has to exist before this line: the working copy and the changed episodes below
  // both report to it.
  const edits = useWorkingCopy(trackActivePhase);
  const { phases } = edits.copy;
  useChangedEpisodes(trackActivePhase);
  const { page, pulseTarget, scrollToAnchor } = usePlaces();
  // Needs the phases from the working copy and the scroll function from usePlaces, so it comes
  // after both.
  useFocusRequests(phases, scrollToAnchor);

  return (
    <Page className={styles.page}>
      {phases.length > MAX_PHASES_WITHOUT_NAVIGATION && <Navigation phases={phases} scrollToAnchor={scrollToAnchor} />}
      <div ref={page} className={styles.content}>
        <Toolbar flush={edits.flush} />
        <StoryCore {...edits} isHighlighted={pulseTarget === "core"} />
        <Phases
          phases={phases}
          edit={edits.edit}
          pulseTarget={pulseTarget}
          activePhase={activePhase}
          trackActivePhase={trackActivePhase}
        />
        <Auxiliary {...edits} pulseTarget={pulseTarget} />
      </div>
    </Page>
  );
}

/**
 * In these lists, name is the field in the working copy and key the translation of its label. The
 * literal types kept by "as const" are what let copy[name] type-check.
 */
const SHORT_TEXTS = [
  { name: "story_type", key: "outline.storyType" },
  { name: "writing_style", key: "outline.writingStyle" },
] as const;
const CORE_TEXTS = [
  { name: "central_conflict", key: "outline.centralConflict" },
  { name: "main_goal", key: "outline.mainGoal" },
  { name: "ending_direction", key: "outline.endingDirection" },
] as const;
const NOTES = [
  { name: "characters", key: "outline.characters" },
  { name: "arc_design_notes", key: "outline.arcDesignNotes" },
  { name: "pacing_design_notes", key: "outline.pacingDesignNotes" },
] as const;

function StoryCore({ copy, edit, isHighlighted }: OutlineEdits & { isHighlighted: boolean }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLocked = useIsOutlineLocked();
  // One set of props serves both TextInput and TextArea. The placeholder's translation is found by
  // suffix: "outline.mainGoal" leads to "outline.mainGoalPlaceholder", so a new entry in the lists
  // needs both texts.
  const controlOf = (name: OutlineText, key: string) => ({
    value: copy[name],
    placeholder: t(`${key}Placeholder`),
    readOnly: isLocked,
    // The computed key makes a patch of one field, such as { main_goal: text }; the other fields
    // are not mentioned and so not overwritten with rendered values.
    onValueChange: (text: string) => edit(() => ({ [name]: text })),
  });
  return (
    <section data-place="core" data-pulse={isHighlighted}>
      <h2>{t("outline.storyCore")}</h2>
      <FormGrid className={styles.pairs}>
        {SHORT_TEXTS.map(({ name, key }) => (
          <Field key={name} label={t(key)}>
            <TextInput {...controlOf(name, key)} />
          </Field>
        ))}
        {CORE_TEXTS.map(({ name, key }) => (
          <div key={name} className={wholeLine}>
            <PolishedField label={t(key)} value={copy[name]}>
              <TextArea {...controlOf(name, key)} />
            </PolishedField>
          </div>
        ))}
      </FormGrid>
    </section>
  );
}

/**
 * Only edit is taken over, not the copy: as a prop, a changed copy would render the phases again
 * even when the list of phases is the same.
 */
interface PhasesProps extends Pick<OutlineEdits, "edit"> {
  phases: readonly OutlinePhase[];
  pulseTarget: string | undefined;
  activePhase: string | null;
  trackActivePhase: (phaseId: string) => void;
}

/** Dozens of phases stay as they are while the author types elsewhere. */
const Phases = memo(function Phases({ phases, edit, pulseTarget, activePhase, trackActivePhase }: PhasesProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLocked = useIsOutlineLocked();
  // A drop replaces the list with the reordered one as a whole. Each block below gets the handlers
  // for its own position.
  const dragRow = useDragReorder(phases, (reordered) => edit(() => ({ phases: reordered })), isLocked);
  // With no active phase, or one that has since been removed, the first phase is chosen; with an
  // empty list there is none. PhaseBlock reads the outcome only when it mounts, so a later change
  // of the active phase does not open or close blocks already shown. A phase added to an empty
  // outline is the first one and therefore starts open.
  const openPhase = phases.find(({ id }) => id === activePhase) ?? phases[0];

  const addPhase = () => {
    // Only the id and a title are set; PhaseBlock shows the absent properties as empty fields. The
    // title is translated at the click and from then on is ordinary text.
    const phase: OutlinePhase = { id: randomLetters(PHASE_ID_LENGTH), title: t("outline.newPhase") };
    edit((latest) => ({ phases: [...latest.phases, phase] }));
  };
  const updatePhase = (id: string, patch: Partial<OutlinePhase>) => {
    // Typing in a phase makes it the active one, including when only its title is changed from the
    // closed head.
    trackActivePhase(id);
    // Phases with another id keep their object, which lets the memoised PhaseEpisodes of those
    // blocks skip the render. A patch value of undefined does overwrite: that is how an emptied
    // chapter estimate is cleared.
    edit((latest) => ({
      phases: latest.phases.map((phase) => (phase.id === id ? { ...phase, ...patch } : phase)),
    }));
  };
  const removePhase = (id: string) => edit((latest) => ({ phases: latest.phases.filter((phase) => phase.id !== id) }));

  return (
    <section>
      <h2>{t("outline.phases")}</h2>
      <div className={styles.phases}>
        {phases.map((phase, position) => (
          <PhaseBlock
            key={phase.id}
            phase={phase}
            position={position}
            initiallyOpen={phase === openPhase}
            isHighlighted={pulseTarget === `phase-${phase.id}`}
            update={(patch) => updatePhase(phase.id, patch)}
            remove={() => removePhase(phase.id)}
            drag={dragRow(position)}
          />
        ))}
        <Button icon="add" disabled={isLocked} onClick={addPhase}>
          {t("outline.addPhase")}
        </Button>
      </div>
    </section>
  );
});

/**
 * Closing a toggle unmounts the editor or rows inside it, but their content lives in the working
 * copy and is there again on opening. The turning points are a place within the notes, so either
 * the whole section or just that toggle can be highlighted.
 */
function Auxiliary({ copy, edit, pulseTarget }: OutlineEdits & { pulseTarget: string | undefined }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLocked = useIsOutlineLocked();
  // Fetching begins once the page has mounted, ahead of the first opened note. The void matters:
  // an effect may return only a cleanup function or nothing, not a promise.
  useEffect(() => void fetchEditor(), []);
  // The label joins the action with the section's title, so that the two add buttons are not
  // called the same.
  const additionTo = (title: string, onAdd: () => void) => ({
    label: t("common.labelled", { label: t("craft.card.tagAdd"), text: title }),
    disabled: isLocked,
    onAdd,
  });
  const addTurningPoint = () => {
    // A new row has no text to tell it from another new one, hence the random key. Without "as
    // const" the type would widen to string.
    const row = { key: crypto.randomUUID(), type: "core-anchor", label: "", description: "" } as const;
    edit((latest) => ({ turningPoints: [...latest.turningPoints, row] }));
  };
  const addConstraint = () =>
    edit((latest) => ({ constraints: [...latest.constraints, { key: crypto.randomUUID(), text: "" }] }));

  return (
    <section data-place="notes" data-pulse={pulseTarget === "notes"}>
      <h2>{t("outline.auxiliary")}</h2>
      <p className={styles.hint}>{t("outline.auxiliaryHint")}</p>
      {NOTES.map(({ name, key }) => (
        <OutlineToggle key={name} title={t(key)}>
          <RichTextEditor
            label={t(key)}
            content={copy[name]}
            format="markdown"
            placeholder={t(`${key}Placeholder`)}
            editable={!isLocked}
            onChange={(text) => edit(() => ({ [name]: text }))}
          />
        </OutlineToggle>
      ))}
      <OutlineToggle
        title={t("outline.turningPoints")}
        addition={additionTo(t("outline.turningPoints"), addTurningPoint)}
        place="turning-points"
        isHighlighted={pulseTarget === "turning-points"}
      >
        <TurningPoints rows={copy.turningPoints} setRows={(turningPoints) => edit(() => ({ turningPoints }))} />
      </OutlineToggle>
      <OutlineToggle title={t("outline.constraints")} addition={additionTo(t("outline.constraints"), addConstraint)}>
        <Constraints rows={copy.constraints} setRows={(constraints) => edit(() => ({ constraints }))} />
      </OutlineToggle>
    </section>
  );
}
