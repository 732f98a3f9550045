/*
 * Shows what surrounds a scene in its popover: findings, the volumes of its lines, the beats of
 * its chapter, and its place in the story along with its deletion. The sections take the scene and
 * graph as props and read chapters, volumes and issues through hooks, so they follow the stored
 * data. Episodes count as unchecked records here, and each field is tested before it is shown.
 * Only the deletion writes, by way of `applyActions`, after the author has confirmed it.
 */
import {
  isRecord,
  listOf,
  type OutlinePhase,
  PENDING_CHAPTER_SENTINEL,
  type SceneGraph,
  type SceneNode,
} from "@tessary/shared-contracts";
import { type ReactNode, useEffect, useState } from "react";
import { Button } from "../../kit/button";
import { chapterOfScene } from "../../locales/chapter-of-scene";
import { toldText } from "../../locales/told-text";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { DeleteConfirmDialog } from "../../shell/dialogs/delete-confirm-dialog";
import { isComposing } from "../../shell/keys";
import { buildRemoveSceneActions, edgesTouchingNode } from "../../store/scene-graph/scene-edits";
import { useAppStore } from "../../store/use-app-store";
import { applyActions } from "../scene-graph-edit";
import { useSceneIssues } from "../scene-issues";
import { useEpisodes, useOutlinePhases } from "../stored-structure";
import type { SceneSectionProps } from "./form";
import styles from "./form.module.css";
import { Section } from "./section";

type SceneOnly = Pick<SceneSectionProps, "scene">;

export function IssuesSection({ scene }: SceneOnly) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // There is no entry for a scene without findings. The index is also empty while the validation
  // overlay is off, and the section then shows the same text.
  const issues = useSceneIssues().node.get(scene.id);
  return (
    <Section name="issues">
      {issues ? (
        <ul className={styles.issues}>
          {issues.map(({ code, severity, message, suggestion }) => (
            <li key={`${code} ${message}`} data-severity={severity}>
              {toldText(message, t) ?? message}
              {suggestion && <small>→ {toldText(suggestion, t) ?? suggestion}</small>}
            </li>
          ))}
        </ul>
      ) : (
        <p className={styles.none}>{t("structure.drawer.noIssues")}</p>
      )}
    </Section>
  );
}

export function ActSection({ scene, graph }: SceneSectionProps) {
  // The hook is called before the early return, as React needs the same hooks on each render.
  const acts = resolveSceneActs(graph, useOutlinePhases(), scene);
  if (acts.length === 0) return null;
  return (
    <Section name="act">
      <ul className={styles.plain}>
        {acts.map(({ id, title }) => (
          <li key={id}>{title}</li>
        ))}
      </ul>
    </Section>
  );
}

/** The volumes of its lines, each once. */
export function resolveSceneActs(
  { lines }: Pick<SceneGraph, "lines">,
  phases: readonly OutlinePhase[],
  { lineTags }: Pick<SceneNode, "lineTags">,
): OutlinePhase[] {
  // Goes from tag to line to `phase_ref` to volume. A tag without a line, or a line whose volume
  // is gone, gives `undefined` and is dropped at the end.
  const acts = listOf(lineTags).map((tag) => {
    const phaseId = lines.find(({ id }) => id === tag)?.phase_ref;
    return phases.find(({ id }) => id === phaseId);
  });
  // The set compares by identity, which works because `find` returns the very objects of `phases`.
  // If two lines lead to volume v and a third to none, the result is just v; the order is that of
  // the tags.
  return [...new Set(acts)].filter((act) => act !== undefined);
}

type StoredEpisode = Record<string, unknown>;

/**
 * A scene without a chapter must stop here, since `undefined` would match any record that lacks an
 * id. Entries that are no records are filtered out first because `find` takes them apart.
 */
const resolveSceneEpisode = (episodes: unknown, { episodeId }: SceneNode): StoredEpisode | undefined =>
  episodeId === undefined
    ? undefined
    : listOf(episodes)
        .filter(isRecord)
        .find(({ id }) => id === episodeId);

export function BeatSection({ scene }: SceneOnly) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const episode = resolveSceneEpisode(useEpisodes(), scene);
  if (!episode) return null;
  // `label` is the last part of a translation key. The beats are of unknown type, so `listOf`
  // makes the list and `String` the text; an empty list shows a note instead.
  const drawBeats = (label: string, beats: unknown) => (
    <div>
      <small className={styles.label}>{t(`structure.drawer.${label}`)}</small>
      {listOf(beats).length > 0 ? (
        <ol className={styles.plain}>
          {listOf(beats).map((beat, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: beats have no ids, and may repeat
            <li key={place}>{String(beat)}</li>
          ))}
        </ol>
      ) : (
        <p className={styles.none}>{t("structure.drawer.noBeats")}</p>
      )}
    </div>
  );
  return (
    <Section name="beat">
      {drawBeats("emotionalBeats", episode.emotional_beats)}
      {drawBeats("pacingBeats", episode.pacing_beats)}
    </Section>
  );
}

interface RetentionSectionProps extends SceneSectionProps {
  onClose: () => void;
}

/** Where the scene belongs, and its end. */
export function RetentionSection({ scene, graph, onClose }: RetentionSectionProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const episode = resolveSceneEpisode(useEpisodes(), scene);
  const phases = useOutlinePhases();
  // The question is mounted only while this is true, so its Escape listener exists no longer than
  // the question.
  const [isAsked, setIsAsked] = useState(false);
  const drawValue = (label: string, value: ReactNode) => (
    <div>
      <dt>{t(`structure.drawer.${label}`)}</dt>
      <dd>{value}</dd>
    </div>
  );
  // The optional rows are left out when their value is missing. A reference whose chapter or
  // volume cannot be found is shown as the bare id, so a dangling link stays visible.
  return (
    <Section name="retention">
      <dl className={styles.values}>
        {drawValue(
          "presentationOrder",
          <>
            {formatPresentationOrder(scene.presentationOrder, t)}
            <small>{t("structure.drawer.poDragHint")}</small>
          </>,
        )}
        {scene.storyTimeLabel && drawValue("storyTimeLabel", scene.storyTimeLabel)}
        {scene.episodeId && drawValue("episode", formatEpisodeMembership(episode, scene.episodeId, t))}
        {scene.actRef && drawValue("actRef", phases.find(({ id }) => id === scene.actRef)?.title ?? scene.actRef)}
      </dl>
      <div>
        <Button small danger icon="delete" onClick={() => setIsAsked(true)}>
          {t("structure.drawer.deleteScene")}
        </Button>
      </div>
      {isAsked && <DeleteQuestion scene={scene} graph={graph} onCancel={() => setIsAsked(false)} onClose={onClose} />}
    </Section>
  );
}

/** The chapter, and the place in it. */
function formatPresentationOrder(order: SceneNode["presentationOrder"] | undefined, t: Lookup): string {
  // `pos` counts from zero, so 2 is shown as 3. A missing or non-finite number gives "-", and a
  // scene that still waits for a chapter shows no position.
  if (!order || !Number.isFinite(order.chapter) || !Number.isFinite(order.pos)) return "-";
  const chapter = chapterOfScene(order.chapter, t);
  return order.chapter === PENDING_CHAPTER_SENTINEL ? chapter : `${chapter} / ${order.pos + 1}`;
}

export function formatEpisodeMembership(episode: StoredEpisode | undefined, fallbackId: string, t: Lookup): string {
  const index = episode?.index;
  // Only whole numbers from zero up count as an index; a numeric string does not. Index 0 is shown
  // as chapter 1, while -1 or a missing episode falls back to the id.
  if (!Number.isInteger(index) || Number(index) < 0) return fallbackId;
  const n = Number(index) + 1;
  // A title of spaces only counts as none and selects the wording without a title.
  const title = typeof episode?.title === "string" ? episode.title.trim() : "";
  return title ? t("structure.drawer.episodeValue", { n, title }) : t("structure.drawer.episodeValueNoTitle", { n });
}

interface DeleteQuestionProps extends RetentionSectionProps {
  onCancel: () => void;
}

function DeleteQuestion({ scene, graph, onCancel, onClose }: DeleteQuestionProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  useEffect(() => {
    // The question belongs to the popover, and Escape closes both. A dialog would keep the key for itself.
    const hearKey = (event: KeyboardEvent) => {
      // An Escape that ends a composition must not close the popover.
      if (event.key !== "Escape" || isComposing(event)) return;
      event.stopPropagation();
      onClose();
    };
    // Capturing on the window comes before any listener on the document or inside the dialog, so
    // `stopPropagation` keeps the key from them. The removal has to pass the same `true`, or the
    // listener would stay.
    window.addEventListener("keydown", hearKey, true);
    return () => window.removeEventListener("keydown", hearKey, true);
  }, [onClose]);
  // Counted so that the author learns, before confirming, how many edges touch the scene.
  const n = edgesTouchingNode(graph, scene.id).length;
  return (
    <DeleteConfirmDialog
      open
      title={t("structure.drawer.deleteScene")}
      description={n > 0 ? t("structure.drawer.deleteDescEdges", { n }) : t("structure.drawer.deleteDescPlain")}
      confirmLabel={t("structure.drawer.deleteConfirm")}
      cancelLabel={t("structure.drawer.deleteCancel")}
      onConfirm={() => {
        onCancel();
        // The actions are built from the graph that was drawn, but `applyActions` applies them to
        // the one stored now. They go in as one list, and so become a single step of undo.
        applyActions(buildRemoveSceneActions(graph, scene.id));
        onClose();
      }}
      onCancel={onCancel}
    />
  );
}
