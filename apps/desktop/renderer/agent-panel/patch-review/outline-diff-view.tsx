/*
 * Shows what a proposed outline or episode list changes against the stored one. `OutlinePatchDiff`
 * chooses the view by field and by the shape of the new value; the view has the raw values
 * compared by `outline-diff` and draws the resulting changes as cards, texts and counts. Where the
 * comparison finds nothing to show, the new value is printed as it is. The components hold no
 * state beyond memoised results, so all they show follows from their props and the words in use.
 */
import type { MajorTurningPointType } from "@tessary/shared-contracts";
import { type ReactNode, useMemo } from "react";
import { Badge, type BadgeTone } from "../../kit/badge";
import type { Lookup } from "../../locales/translate";
import { TAGS } from "./change-tags";
import {
  type Change,
  type ChangeKind,
  type CoreFieldKey,
  diffEpisodes,
  diffOutline,
  EPISODE_TEXT_KEYS,
  type Episode,
  type EpisodeTextKey,
  isStructuredDiffable,
  type PhaseChange,
  type PhaseFieldKey,
} from "./outline-diff";
import styles from "./outline-diff-view.module.css";
import { memberChanges } from "./plan-changes";
import { MemberChanges, useWords } from "./plan-changes-view";
import { ValueBlock } from "./value-block";

/**
 * Typed over the keys of `outline-diff`, as are the two tables below: a key added there does not
 * compile until it has a label here.
 */
const CORE_LABEL_KEYS: Record<CoreFieldKey, string> = {
  story_type: "outline.storyType",
  writing_style: "outline.writingStyle",
  central_conflict: "outline.centralConflict",
  main_goal: "outline.mainGoal",
  ending_direction: "outline.endingDirection",
  characters: "outline.characters",
  arc_design_notes: "outline.arcDesignNotes",
  pacing_design_notes: "outline.pacingDesignNotes",
};

const PHASE_LABEL_KEYS: Record<PhaseFieldKey, string> = {
  title: "outline.phaseTitle",
  goal: "outline.phaseGoal",
  antagonist: "outline.phaseAntagonist",
  climax: "outline.phaseClimax",
  hook: "outline.phaseHook",
  estimated_chapters: "outline.estimatedChapters",
};

const EPISODE_LABEL_KEYS: Record<EpisodeTextKey, string> = {
  purpose: "outline.episodePurpose",
  summary: "outline.episodeSummary",
  core_event: "outline.episodeCoreEvent",
  hook: "outline.episodeHook",
};

/** Of an episode that nobody has written yet. */
const NEW_PLANS = { status: "planned" };

/**
 * Looking up a type here cannot miss, since the diff drops turning points whose type the schema
 * does not know.
 */
const TURNING_POINT_LOOK: Record<MajorTurningPointType, { label: string; tone: BadgeTone }> = {
  "core-anchor": { label: "outline.turningPointTypeCore", tone: "work" },
  "secondary-anchor": { label: "outline.turningPointTypeSecondary", tone: "plain" },
  "fork-point": { label: "outline.turningPointTypeFork", tone: "warning" },
};

/**
 * Both values come in raw and unchecked; `outline-diff` sorts out what in them can be used.
 */
interface Sides {
  before: unknown;
  after: unknown;
  t: Lookup;
}

/** What a proposed outline or list of episodes changes. */
export function OutlinePatchDiff({ field, ...sides }: Sides & { field: string }) {
  // Catches other fields as well as an outline that is no record and an episode list that is no
  // array.
  if (!isStructuredDiffable(field, sides.after)) return <RawJsonFallback {...sides} />;
  // After the check above, a field other than "outline" can only be "episode_outlines".
  return field === "outline" ? <OutlineDiffView {...sides} /> : <EpisodeOutlineDiffView {...sides} />;
}

/**
 * Shows only the new value; `before` is taken so that the callers can pass both sides alike.
 */
const RawJsonFallback = ({ after, t }: Sides) => <ValueBlock label={t("creative.patch.newValue")} data={after} />;

export function OutlineDiffView({ before, after, t }: Sides) {
  // Compared again only when `before` or `after` is another object, so a caller that builds them
  // anew on each render loses the benefit.
  const { core, phases, turningPoints, constraints, stats } = useMemo(
    () => diffOutline(before, after),
    [before, after],
  );
  // An empty diff need not mean equal values: the proposal may differ only in something the diff
  // does not read, such as a phase without a title. Printing the new value keeps the card from
  // being blank.
  if (core.length + phases.length + turningPoints.length + constraints.length === 0) {
    return <RawJsonFallback before={before} after={after} t={t} />;
  }
  return (
    <div className={styles.diff}>
      <Counts
        t={t}
        counts={[
          ["statsPhases", stats.addedPhases],
          ["statsTurningPoints", stats.addedTurningPoints],
          ["statsRewrites", stats.coreRewrites],
        ]}
      />
      {core.map(({ key, kind, before: old, after: proposed }) => (
        <dl key={key} className={styles.text}>
          <dt>{t(CORE_LABEL_KEYS[key])}</dt>
          <dd>
            {kind !== "added" && <del>{old}</del>}
            <span>
              <RewriteTag kind={kind} t={t} /> {proposed ?? "—"}
            </span>
          </dd>
        </dl>
      ))}
      <Section title={t("outline.phases")}>
        {phases.map((change, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a model may give two phases the same id
          <PhaseDiffCard key={at} change={change} t={t} />
        ))}
      </Section>
      <Section title={t("outline.turningPoints")}>
        {turningPoints.map((change, at) => {
          // A removed point has no proposed side, so it shows just its struck label. One whose
          // description alone changed shows its label once, with the tag.
          const [old, proposed] = sidesOf(change);
          // A changed point is badged by its new type, a removed one by the type it had.
          const { label, tone } = TURNING_POINT_LOOK[(proposed ?? old).type];
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: turning points are known by their places
            <li key={at}>
              <Badge tone={tone}>{t(label)}</Badge>
              {change.kind !== "added" && old.label !== proposed?.label && <del>{old.label}</del>}
              {proposed && (
                <span>
                  <RewriteTag kind={change.kind} t={t} /> {proposed.label}
                </span>
              )}
            </li>
          );
        })}
      </Section>
      <Section title={t("outline.constraints")}>
        {constraints.map((change, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: constraints are known by their places
          <li key={at} data-kind={change.kind}>
            {change.kind !== "added" && <del>{change.before}</del>}
            {change.kind !== "removed" && <span>{change.after}</span>}
          </li>
        ))}
      </Section>
    </div>
  );
}

/** The old and the new side; where there is only one, the old side stands for it. */
function sidesOf<Item>(change: Change<Item>): [old: Item, proposed: Item | undefined] {
  // Returning the added item on both sides spares the caller a check for a missing old side. The
  // caller must look at `kind` before striking the old text, or an addition would appear as
  // deleted too.
  if (change.kind === "added") return [change.after, change.after];
  return [change.before, change.kind === "changed" ? change.after : undefined];
}

/**
 * An added phase lists the texts it has, a changed one the old and new form of the fields that
 * differ, and a removed one only its heading.
 */
function PhaseDiffCard({ change, t }: { change: PhaseChange; t: Lookup }) {
  // For a changed phase this is the new form. After a rename from "卷2" to "潮" the heading reads
  // "潮", and the old title appears struck among the changes below.
  const { kind, phase } = change;
  return (
    <li className={styles.card} data-kind={kind}>
      <b>
        {phase.title} <RewriteTag kind={kind} t={t} />
      </b>
      {kind === "added" &&
        (["goal", "antagonist", "climax", "hook"] as const).map(
          (key) =>
            phase[key] && (
              <dl key={key} className={styles.text}>
                <dt>{t(PHASE_LABEL_KEYS[key])}</dt>
                <dd>{phase[key]}</dd>
              </dl>
            ),
        )}
      {change.kind === "changed" &&
        change.changes.map(({ key, ...texts }) => <TextChange key={key} label={t(PHASE_LABEL_KEYS[key])} {...texts} />)}
    </li>
  );
}

/**
 * Draws the entries in the order of the diff: the episodes of the proposal first, then those that
 * are gone.
 */
export function EpisodeOutlineDiffView({ before, after, t }: Sides) {
  const { entries, stats } = useMemo(() => diffEpisodes(before, after), [before, after]);
  // A hook, so it has to run before the early return below; otherwise the number of hooks would
  // vary between renders.
  const words = useWords(after, t);
  if (entries.length === 0) return <RawJsonFallback before={before} after={after} t={t} />;
  return (
    <div className={styles.diff}>
      <Counts
        t={t}
        counts={[
          ["statsEpisodesAdded", stats.added],
          ["statsEpisodesChanged", stats.changed],
          ["statsEpisodesRemoved", stats.removed],
        ]}
      />
      <ul>
        {entries.map((change, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a model may give two episodes the same id
          <EpisodeDiffCard key={at} change={change} words={words} />
        ))}
      </ul>
    </div>
  );
}

/**
 * One card serves all three kinds of change by comparing `former` with `episode`; what differs
 * between the kinds is only which side is missing or doubled.
 */
function EpisodeDiffCard({ change, words }: { change: Change<Episode>; words: ReturnType<typeof useWords> }) {
  const { t } = words;
  // The index counts from zero, so index 2 is headed as chapter 3.
  const headingOf = ({ index, title }: Episode) => t("writing.run.chapter", { n: index + 1, title });
  // Undefined for a new episode: its texts are then compared with empty ones, so that only the
  // filled ones show, and its plans with `NEW_PLANS`, so that the usual status "planned" is not
  // listed as news.
  const former = change.kind === "added" ? undefined : change.before;
  // For a removed episode both sides are the same object. No text differs then, and the card keeps
  // to heading and tag.
  const episode = change.kind === "removed" ? change.before : change.after;
  // The heading joins number and title, so a move or a rename is enough for the old one to be
  // shown struck above the new.
  const heading = headingOf(episode);
  return (
    <li className={styles.card} data-kind={change.kind}>
      {former && headingOf(former) !== heading && <del>{headingOf(former)}</del>}
      <b>
        {heading} <RewriteTag kind={change.kind} t={t} />
      </b>
      {EPISODE_TEXT_KEYS.filter((key) => (episode[key] ?? "") !== (former?.[key] ?? "")).map((key) => (
        <TextChange key={key} label={t(EPISODE_LABEL_KEYS[key])} oldText={former?.[key]} newText={episode[key]} />
      ))}
      {change.kind !== "removed" && (
        <MemberChanges thing={{}} members={memberChanges(former?.plans ?? NEW_PLANS, episode.plans)} words={words} />
      )}
    </li>
  );
}

interface TextChangeProps {
  label: string;
  /**
   * A missing or empty old text is left out altogether, whereas a missing or empty new text shows
   * as a dash, so that a deletion remains visible.
   */
  oldText: string | undefined;
  newText: string | undefined;
}

const TextChange = ({ label, oldText, newText }: TextChangeProps) => (
  <dl className={styles.text}>
    <dt>{label}</dt>
    <dd>
      {oldText && <del>{oldText}</del>}
      <span>{newText || "—"}</span>
    </dd>
  </dl>
);

const RewriteTag = ({ kind, t }: { kind: ChangeKind; t: Lookup }) => (
  <Badge tone={TAGS[kind].tone}>{t(TAGS[kind].label)}</Badge>
);

/**
 * Takes its children as an array, since the length decides whether the heading is drawn: an empty
 * list leaves no section behind.
 */
function Section({ title, children }: { title: string; children: readonly ReactNode[] }) {
  if (children.length === 0) return null;
  return (
    <section>
      <h4>{title}</h4>
      <ul>{children}</ul>
    </section>
  );
}

/**
 * Keys without an entry give undefined, which leaves the tone to `Badge`.
 */
const COUNT_TONES: Record<string, BadgeTone> = { statsEpisodesChanged: "work", statsEpisodesRemoved: "danger" };

/**
 * The key is both the React key and the last part of the translation key, so it has to be unique
 * within one list.
 */
function Counts({ counts, t }: { counts: readonly (readonly [key: string, count: number])[]; t: Lookup }) {
  // Zeros are dropped. An outline in which only a constraint changed has all its counts at zero
  // and shows no line of counts.
  const shown = counts.filter(([, count]) => count > 0);
  if (shown.length === 0) return null;
  return (
    <p className={styles.counts}>
      {shown.map(([key, count]) => (
        <Badge key={key} tone={COUNT_TONES[key]}>
          {t(`creative.patch.outlineDiff.${key}`, { count })}
        </Badge>
      ))}
    </p>
  );
}
