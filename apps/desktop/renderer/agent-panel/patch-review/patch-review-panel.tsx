/*
 * Shows the patches waiting in a conversation as rows to tick and unfold, and applies or rejects
 * them. PatchReviewPanel settles which session is meant and whether it has anything to show, then
 * Review draws the rows, the structure issues and the two closing buttons. The ticks live in the
 * store with the patches, while the unfolded rows are local state of Review. An unfolded row
 * compares the field's present value with the one the patch would leave, and hands both to a diff
 * view.
 */
import {
  type CreativeFieldKey,
  creativeFieldKeySchema,
  type FieldPatchEntry,
  type PatchField,
  patchField,
  recordOf,
} from "@tessary/shared-contracts";
import { useMemo, useState } from "react";
import { Button } from "../../kit/button";
import { Checkbox } from "../../kit/checkbox";
import { Icon } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { proposedIssues } from "../../store/creative-fields/proposed-structure";
import type { PendingPatchEntry, WaitingPatch } from "../../store/creative-fields/staged-patches";
import type { ProjectRecord } from "../../store/project/project-record";
import { useAppStore } from "../../store/use-app-store";
import { producerLabel } from "../labels/producer-label";
import { textOr } from "../labels/text-or";
import { applySelected } from "./apply-patches";
import { SeverityBadges } from "./issue-badges";
import { isStructuredDiffable } from "./outline-diff";
import { OutlinePatchDiff } from "./outline-diff-view";
import { PatchReviewIssues } from "./patch-review-issues";
import styles from "./patch-review-panel.module.css";
import { decisionsIn, editedNames } from "./plan-changes";
import { PlanChangesView } from "./plan-changes-view";
import { countBySeverity, type SeverityCounts } from "./structure-issues";

interface PatchReviewPanelProps {
  /** The conversation in view when it is left out. */
  sessionId?: string;
  /** Drafted chapters are decided elsewhere: they are neither shown nor touched. */
  excludeChapterCandidate?: boolean;
}

const NOTHING: readonly PatchField[] = [];
/**
 * Compared with each patch's field, and passed on when patches are applied or rejected.
 */
const DRAFTED_CHAPTERS: readonly PatchField[] = ["chapter_candidate"];

/** What agents propose for the story's fields, for the author to choose from. */
export function PatchReviewPanel({ sessionId: given, excludeChapterCandidate = false }: PatchReviewPanelProps) {
  // A session given by the caller wins over the conversation in view, and only null or undefined
  // falls through to the latter.
  const sessionId = useAppStore((state) => given ?? state.agentSessionId);
  const entry = useAppStore((state) => (sessionId ? state.pendingPatchBySession[sessionId] : undefined));
  const excluded = excludeChapterCandidate ? DRAFTED_CHAPTERS : NOTHING;
  // Covers three cases: no session, no entry for it, and an entry whose patches are all excluded.
  // With drafted chapters excluded, an entry holding just a chapter_candidate patch draws no
  // panel.
  if (!sessionId || !entry?.patch.patches.some(({ field }) => !excluded.includes(field))) return null;
  // The key remounts Review when the conversation changes, so rows unfolded in one session do not
  // stay open in another.
  return <Review key={sessionId} sessionId={sessionId} entry={entry} excluded={excluded} />;
}

interface ReviewProps {
  sessionId: string;
  entry: PendingPatchEntry;
  /**
   * Goes to applySelected and rejectPatches as well, because the entry still contains the patches
   * that are hidden here.
   */
  excluded: readonly PatchField[];
}

function Review({ sessionId, entry: { patch }, excluded }: ReviewProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // By patch id; a row that has no member here is folded.
  const [openRows, setOpenRows] = useState<Record<string, boolean>>({});
  // Worked out from the whole entry, excluded patches included. The one result serves each row,
  // and PatchRow shows it just for a scene_graph patch that is not a deletion.
  const issues = useAppStore((state) => proposedIssues(state.creativeFields.scene_graph, patch.patches));
  const issueCounts = useMemo(() => countBySeverity(issues), [issues]);
  // The apply button looks at these rows alone, so a ticked patch that is hidden does not enable
  // it.
  const shown = patch.patches.filter(({ field }) => !excluded.includes(field));
  const title = t("creative.patch.title");
  return (
    <section className={styles.panel} aria-label={title}>
      <header>
        <h2>{title}</h2>
      </header>
      <ul>
        {shown.map((row) => (
          <PatchRow
            key={row.id}
            patch={row}
            onToggle={() => useAppStore.getState().togglePatchSelection(row.id, sessionId)}
            isOpen={openRows[row.id] === true}
            onOpen={() => setOpenRows({ ...openRows, [row.id]: !openRows[row.id] })}
            issueCounts={issueCounts}
            t={t}
          />
        ))}
      </ul>
      <PatchReviewIssues sessionId={sessionId} />
      <footer>
        <Button
          small
          primary
          disabled={!shown.some(({ isSelected }) => isSelected)}
          onClick={() => applySelected(useAppStore, sessionId, excluded)}
        >
          {t("creative.patch.applySelected")}
        </Button>
        <Button small onClick={() => useAppStore.getState().rejectPatches(sessionId, excluded)}>
          {t("creative.patch.rejectAll")}
        </Button>
      </footer>
    </section>
  );
}

interface PatchRowProps {
  patch: WaitingPatch;
  onToggle: () => void;
  isOpen: boolean;
  onOpen: () => void;
  /** Of the proposed scene graph. */
  issueCounts: SeverityCounts;
  t: Lookup;
}

function PatchRow({ patch, onToggle, isOpen, onOpen, issueCounts, t }: PatchRowProps) {
  const { field, action, data, generatedBy, isSelected, refusal } = patch;
  // safeParse does not throw: a field outside the schema, such as one without a value in
  // creativeFields, gives undefined. The row then has no lock button and no current value.
  const creativeField = creativeFieldKeySchema.safeParse(field).data;
  const current = useAppStore((state) => creativeField && state.creativeFields[creativeField]);
  // Only an "edit" carries a list of edits in `data` from which names can be read. For other
  // actions the list is empty, its joined text is "", and the row falls back to the label of the
  // producer.
  const names = useMemo(() => (action === "edit" ? editedNames(data, current) : []), [action, data, current]);
  return (
    <li>
      <div className={styles.row}>
        <Checkbox className={styles.choice} checked={isSelected} onCheckedChange={onToggle}>
          <span className={styles.what}>
            <b>{t(`creative.tabs.${field}`)}</b>
            <span>{textOr(action, `creative.patch.${action}`, t)}</span>
            <small className={styles.producer}>
              {names.join(t("common.listSeparator")) || producerLabel(generatedBy, t)}
            </small>
          </span>
          {field === "scene_graph" && action !== "delete" && (
            <SeverityBadges
              counts={issueCounts}
              severities={["error", "warning"]}
              titleOf={(severity, count) => t(`creative.patch.${severity}Count`, { count })}
            />
          )}
        </Checkbox>
        {creativeField && <LockButton field={creativeField} t={t} />}
        <IconButton
          icon={isOpen ? "expand_less" : "expand_more"}
          label={t("creative.patch.toggleDetail")}
          aria-expanded={isOpen}
          onClick={onOpen}
        />
      </div>
      {refusal && (
        <p className={styles.refusal} role="status">
          <Icon name="warning" small />
          {errorText(refusal, t)}
        </p>
      )}
      {isOpen && (
        <div className={styles.detail}>
          <PatchDetail patch={patch} creativeField={creativeField} t={t} />
        </div>
      )}
    </li>
  );
}

function LockButton({ field, t }: { field: CreativeFieldKey; t: Lookup }) {
  // A field without metadata counts as unlocked.
  const isLocked = useAppStore((state) => state.fieldMetadata[field]?.locked === true);
  return (
    <IconButton
      icon={isLocked ? "lock" : "lock_open"}
      label={t(isLocked ? "creative.field.unlock" : "creative.field.lock")}
      aria-pressed={isLocked}
      onClick={() => useAppStore.getState().toggleFieldLock(field)}
    />
  );
}

interface PatchDetailProps {
  patch: FieldPatchEntry;
  /** None for what has no value of its own in the window. */
  creativeField: CreativeFieldKey | undefined;
  t: Lookup;
}

/**
 * Works out the value before and after the patch and picks the view that compares them.
 */
function PatchDetail({ patch, creativeField, t }: PatchDetailProps) {
  const { field, data } = patch;
  const current = useAppStore((state) => creativeField && state.creativeFields[creativeField]);
  const project = useAppStore((state) => state.currentProject);
  // For a creative field, patchField derives the new value from the present one, so the detail
  // follows the store when the field changes while the row is open.
  const [before, after] = useMemo(() => {
    if (creativeField) return [current, patchField(creativeField, current, patch).value];
    // Only "overview" has project details to compare with; for other fields outside creativeFields
    // the old side stays undefined.
    const details = field === "overview" ? overviewOf(project) : undefined;
    // Proposed members are laid over the project's details, so those the patch leaves out are
    // equal on both sides and show no change. If the project has a genre and the patch brings just
    // a tone, only the tone is listed. Decisions have no old side and therefore appear as
    // additions. Spreading undefined details adds nothing.
    return [details, field === "story_decisions" ? decisionsIn(data) : { ...details, ...recordOf(data) }];
  }, [creativeField, current, project, patch, field, data]);
  // Depends on the resulting value as well as the field, so an outline whose value cannot be
  // compared that way falls to PlanChangesView.
  const View = isStructuredDiffable(field, after) ? OutlinePatchDiff : PlanChangesView;
  return <View field={field} before={before} after={after} t={t} />;
}

/** The project's details under the names that agents give them. */
const overviewOf = (project: ProjectRecord | null) => {
  // Without a project each detail is undefined, which the comparison treats as blank. writingStyle
  // must be renamed to writing_style below, or the old and new values would be taken for two
  // different members.
  const { name, logline, synopsis, genre, theme, writingStyle, tone } = project ?? {};
  return { name, logline, synopsis, genre, theme, writing_style: writingStyle, tone };
};
