/*
 * Lists the planned episodes of one phase, where the author can add, edit and remove them or ask
 * the agent to refine them. The list comes from the store, not from the outline's working copy,
 * and typed changes return there through writeEpisodes, which works on the newest stored list.
 * PhaseEpisodes keeps the id of the episode being edited, so at most one form per phase is open;
 * the rows receive that id and the means to change it. In the form, useTypedTexts is given
 * writeTexts, which stores what it can and hands back the rest.
 */
import type { EpisodeOutline, OutlinePhase } from "@tessary/shared-contracts";
import { memo, useDeferredValue, useState } from "react";
import { Button } from "../kit/button";
import { classNames } from "../kit/class-names";
import { Field } from "../kit/field";
import { FormGrid, wholeLine } from "../kit/form";
import { IconButton } from "../kit/icon-button";
import { Row } from "../kit/row";
import { TextArea } from "../kit/text-area";
import { TextInput } from "../kit/text-input";
import { Tooltip } from "../kit/tooltip";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import { isProjectRunActive } from "../store/agent/run-records";
import { type Texts, useTypedTexts } from "../store/creative-fields/use-typed-texts";
import { useAppStore } from "../store/use-app-store";
import { addEpisode } from "./add-episode";
import { episodesForPhase, projectEpisodeUpdate } from "./episode-edits";
import styles from "./outline.module.css";
import { numOrZero } from "./phase-scenes";
import { removeEpisode } from "./remove-episode";
import { phasesOf } from "./working-copy";

interface PhaseEpisodesProps {
  phase: OutlinePhase;
  /** A form that is open stays so while the phase is closed. */
  isShown: boolean;
}

/** The planned episodes of one phase. There can be a hundred: they stay as they are while the author types elsewhere. */
export const PhaseEpisodes = memo(function PhaseEpisodes({ phase, isShown }: PhaseEpisodesProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Both the episodes and the outline go into the lookup, so a change to either can alter which
  // episodes appear here.
  const episodes = useAppStore(({ creativeFields: { episode_outlines, outline } }) =>
    episodesForPhase(episode_outlines, outline, phase.id),
  );
  // The episode list has a lock of its own in the field metadata. Without an entry there it counts
  // as unlocked.
  const isLocked = useAppStore((state) => state.fieldMetadata.episode_outlines?.locked ?? false);
  // A run in progress disables only the refine button; adding, editing and removing depend on the
  // lock alone.
  const isRunning = useAppStore(isProjectRunActive);
  // An id, not the episode itself, since a write can put a new object in its place. Once the
  // episode is removed, no row matches and no form is shown.
  const [editedId, setEditedId] = useState<string>();
  // Must stay below the hooks, which React needs to run alike in every render. The component
  // remains mounted while it draws nothing, and so keeps editedId.
  if (!isShown) return null;
  const isEmpty = episodes.length === 0;

  // Read without subscribing: these functions are only called on a click, and nothing drawn
  // depends on them.
  const { sendAgentMessage, toggleFieldLock } = useAppStore.getState();
  // False while unlocked, so that the tooltips with an alternative fall back to their usual label.
  const lockedHint = isLocked && t("outline.episodesLockedHint");
  const addButton = (
    <Tooltip label={lockedHint || t("outline.addEpisode")} placement="bottom">
      <Button
        quiet
        small
        icon="add"
        disabled={isLocked}
        onClick={() => addEpisode(phase.id, t("outline.newEpisodeTitle"))}
      >
        {t("outline.addEpisode")}
      </Button>
    </Tooltip>
  );

  return (
    <div className={styles.episodes}>
      {/* One line for both: the button that adds the first episode stays the same, and the keyboard on it. */}
      <div className={isEmpty ? styles.hint : styles.episodesHead}>
        {isEmpty ? (
          t("outline.episodesEmpty")
        ) : (
          <>
            <h3>{t("outline.phaseEpisodes")}</h3>
            <span>{t("outline.episodeCount", { count: episodes.length })}</span>
          </>
        )}
        {addButton}
        {isLocked && (
          <Button quiet small icon="lock" onClick={() => toggleFieldLock("episode_outlines")}>
            {t("settingPage.locked.unlock")}
          </Button>
        )}
      </div>
      {!isEmpty && <EpisodeRows episodes={episodes} editedId={editedId} onEdit={setEditedId} isLocked={isLocked} />}
      <Tooltip label={lockedHint} placement="bottom">
        <Button
          small
          icon="auto_awesome"
          disabled={isLocked || isRunning}
          onClick={() => void sendAgentMessage(t("outline.refineEpisodesMessage", { phase: tellingName(phase, t) }))}
        >
          {t("outline.refineEpisodes")}
        </Button>
      </Tooltip>
    </div>
  );
});

/** Its title, and its number where others are called the same or it has none. */
function tellingName({ id, title }: OutlinePhase, t: Lookup): string {
  // Read at the moment of the click, since the title has to be compared with those of all phases,
  // not just this one.
  const phases = phasesOf(useAppStore.getState().creativeFields.outline);
  // With phases called "Start", "Middle" and "Middle", the first is named by its title alone, and
  // the last gets the number 3 as well. Titles are compared exactly, so a difference in case is
  // enough to tell them apart.
  const isTelling = title.trim() !== "" && !phases.some((other) => other.id !== id && other.title === title);
  // Counts from 1, like the number in the head of the phase. The trim below removes the space at
  // the edge that a blank title may leave.
  const n = phases.findIndex((other) => other.id === id) + 1;
  return isTelling ? title : t("outline.numberedPhase", { phase: title, n }).trim();
}

/** A screen takes no more; the others follow it. */
const ROWS_AT_FIRST = 16;
/** As in the style sheet. */
const ROW_HEIGHT_REM = 1.625;

interface EpisodeRowsProps {
  episodes: readonly EpisodeOutline[];
  /** Its form is open. */
  editedId: string | undefined;
  /**
   * An id opens that episode's form in place of any other; undefined closes it.
   */
  onEdit: (episodeId: string | undefined) => void;
  isLocked: boolean;
}

/**
 * The memo relies on onEdit being the state setter itself, which React keeps the same between
 * renders. An inline function in its place would redraw all rows each time.
 */
const EpisodeRows = memo(function EpisodeRows({ episodes, editedId, onEdit, isLocked }: EpisodeRowsProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const lockedHint = isLocked && t("outline.episodesLockedHint");
  // The second argument counts only in the first render. Up to 16 episodes it is true and the list
  // is whole at once; with 40, the first 16 rows are drawn and the rest follow in a deferred
  // render.
  const isWhole = useDeferredValue(true, episodes.length <= ROWS_AT_FIRST);
  // Until the list is whole, it reserves the height of all its rows: 40 episodes make 65rem. What
  // stands below then keeps its place when the others arrive.
  return (
    <ul style={{ minHeight: isWhole ? undefined : `${episodes.length * ROW_HEIGHT_REM}rem` }}>
      {(isWhole ? episodes : episodes.slice(0, ROWS_AT_FIRST)).map((episode) => {
        const isOpen = editedId === episode.id;
        const editLabel = t(isOpen ? "outline.episodeFormClose" : "outline.editEpisode");
        return (
          <li key={episode.id} className={styles.episode}>
            <Row
              lead={<span className={styles.number}>E{numOrZero(episode.index) + 1}</span>}
              name={
                <>
                  {episode.title}
                  <span className={styles.purpose}>{episode.purpose || episode.summary}</span>
                </>
              }
            >
              <Tooltip label={lockedHint || editLabel} placement="bottom">
                <Button
                  quiet
                  small
                  disabled={isLocked}
                  aria-expanded={isOpen}
                  onClick={() => onEdit(isOpen ? undefined : episode.id)}
                >
                  {editLabel}
                </Button>
              </Tooltip>
              <IconButton
                icon="close"
                label={t("outline.removeEpisode")}
                tooltip={lockedHint || undefined}
                disabled={isLocked}
                onClick={() => void askToRemove(episode, t)}
              />
            </Row>
            {isOpen && <EpisodeForm episode={episode} onClose={() => onEdit(undefined)} />}
          </li>
        );
      })}
    </ul>
  );
});

const FIELDS = [
  { name: "title", labelKey: "outline.episodeTitle", isLong: false },
  { name: "purpose", labelKey: "outline.episodePurpose", isLong: true },
  { name: "summary", labelKey: "outline.episodeSummary", isLong: true },
  { name: "core_event", labelKey: "outline.episodeCoreEvent", isLong: true },
  { name: "hook", labelKey: "outline.episodeHook", isLong: false },
] as const;
/**
 * Taken from FIELDS, so a field added there is part of the type, too. This needs the "as const"
 * above: without it, the names would be plain strings.
 */
type EpisodeTexts = Texts<(typeof FIELDS)[number]["name"]>;

/** An episode cannot be without a title: an emptied one stays as it was. */
function writeTexts(episodeId: string, texts: EpisodeTexts): EpisodeTexts {
  // The result holds the texts that were not stored. An emptied title typed together with a
  // summary stores the summary and returns just the title; if the write is refused, everything
  // comes back.
  const { title, ...others } = texts;
  // A title that was not typed is undefined and does not count as emptied.
  const isEmptied = title?.trim() === "";
  // An emptied title is left out of the change altogether, so the stored one is not touched.
  const isWritten = writeEpisodes((stored) => projectEpisodeUpdate(stored, episodeId, isEmptied ? others : texts));
  if (!isWritten) return texts;
  return isEmptied ? { title } : {};
}

interface EpisodeFormProps {
  episode: EpisodeOutline;
  onClose: () => void;
}

function EpisodeForm({ episode, onClose }: EpisodeFormProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { textOf, type } = useTypedTexts({
    field: "episode_outlines",
    stored: episode as EpisodeTexts,
    // Binds the episode's id, as the hook passes only the texts.
    write: (texts) => writeTexts(episode.id, texts),
  });
  return (
    <FormGrid className={classNames(styles.pairs, styles.episodeForm)}>
      {FIELDS.map(({ name, labelKey, isLong }) => {
        // The capital letter is needed: JSX would take a lower-case name for an HTML tag.
        const Control = isLong ? TextArea : TextInput;
        return (
          <Field key={name} label={t(labelKey)} className={isLong ? undefined : wholeLine}>
            <Control value={textOf(name)} onValueChange={(text: string) => type(name, text)} />
          </Field>
        );
      })}
      <div className={wholeLine}>
        <Button small onClick={onClose}>
          {t("outline.episodeFormClose")}
        </Button>
      </div>
    </FormGrid>
  );
}

/**
 * The list may change while the question is open, so the removal afterwards goes by id and not by
 * position.
 */
async function askToRemove({ id, title }: EpisodeOutline, t: Lookup) {
  const isSure = await requestConfirm({
    title: t("outline.removeEpisodeConfirmTitle"),
    message: t("outline.removeEpisodeConfirm", { title }),
    variant: "danger",
    confirmLabel: t("outline.removeEpisode"),
  });
  if (isSure) removeEpisode(id);
}

/**
 * Starts from what is stored at this moment: other forms and the agent write to the same list. False when it refuses the
 * change, as a locked one does.
 */
function writeEpisodes(change: (stored: unknown) => EpisodeOutline[] | null): boolean {
  const { creativeFields, updateField } = useAppStore.getState();
  // Null from the callback means there is nothing to write. That counts as success below and
  // leaves the store alone, so writeTexts does not hand the texts back as refused.
  const changed = change(creativeFields.episode_outlines);
  return !changed || updateField("episode_outlines", changed);
}
