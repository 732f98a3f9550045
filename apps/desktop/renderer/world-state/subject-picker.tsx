/*
 * Lists the subjects under foldable type headings, narrowed by the search, and reports the chosen
 * one through onEnterSubject. The picker groups them and keeps what is folded; the list flattens
 * headings and rows into one run of lines and renders just the part in view. The search and the
 * selection belong to the parent, so the picker changes neither itself.
 */
import type { WorldSubjectRow } from "@tessary/shared-contracts";
import { memo, useMemo, useState } from "react";
import { Fold } from "../kit/fold";
import { useLinesInView } from "../kit/lines-in-view";
import { Row } from "../kit/row";
import type { Lookup } from "../locales/translate";
import { AxisDots } from "./axes";
import { groupSubjects, type SubjectGroup } from "./subject-groups";
import styles from "./subject-picker.module.css";
import { useFlipped } from "./use-flipped";
import { subjectDisplayName } from "./world-labels";

interface SubjectPickerProps {
  subjects: readonly WorldSubjectRow[];
  search: string;
  /** The one that the panel shows. */
  selectedId: string | null;
  onEnterSubject: (subjectId: string) => void;
  t: Lookup;
}

/**
 * Headings and subject rows are counted as lines of this one height, so the styles of both have to
 * keep to it, or the lines in view are worked out wrongly.
 */
const ROW_PX = 30;

/** Everybody and everything that the story has settled something about, by type. */
export function SubjectPicker({ subjects, search, selectedId, onEnterSubject, t }: SubjectPickerProps) {
  const [isFolded, setFolded] = useState(false);
  // Holds the types that are closed, so a new type starts open. It sits here and not in
  // SubjectList, which unmounts when the whole section is folded.
  const foldedTypes = useFlipped();
  const groups = useMemo(() => groupSubjects(subjects, search, t), [subjects, search, t]);
  return (
    <section className={styles.picker} aria-label={t("worldState.subjectsSection")}>
      <Fold open={!isFolded} onToggle={() => setFolded(!isFolded)}>
        {t("worldState.subjectsSection")}
        <small>{t("worldState.subjectCount", { count: subjects.length })}</small>
      </Fold>
      {!isFolded && groups.length === 0 && subjects.length > 0 && <p>{t("worldState.noMatch")}</p>}
      {!isFolded && groups.length > 0 && (
        <SubjectList
          groups={groups}
          foldedTypes={foldedTypes}
          selectedId={selectedId}
          onEnterSubject={onEnterSubject}
          t={t}
        />
      )}
    </section>
  );
}

interface SubjectListProps extends Pick<SubjectPickerProps, "selectedId" | "onEnterSubject" | "t"> {
  groups: readonly SubjectGroup[];
  foldedTypes: ReturnType<typeof useFlipped>;
}

function SubjectList({ groups, foldedTypes, selectedId, onEnterSubject, t }: SubjectListProps) {
  // Headings and rows share one index, as windowing needs: groups of 3 and 1 give 6 entries, and 3
  // once the first is folded. Only a group has rows, which is how the two kinds are told apart
  // below.
  const entries = groups.flatMap((group) => [group, ...(foldedTypes.has(group.type) ? [] : group.rows)]);
  const { list, first, end, paddingBlock } = useLinesInView(entries.length, ROW_PX);
  return (
    <div className={styles.list}>
      <div ref={list} style={{ paddingBlock }}>
        {entries.slice(first, end).map((entry) =>
          "rows" in entry ? (
            <Fold
              key={`type ${entry.type}`}
              className={styles.type}
              open={!foldedTypes.has(entry.type)}
              onToggle={() => foldedTypes.flip(entry.type)}
            >
              {entry.label}
              <small>{entry.rows.length}</small>
            </Fold>
          ) : (
            <SubjectRow
              key={entry.id}
              subject={entry}
              isSelected={entry.id === selectedId}
              onEnterSubject={onEnterSubject}
              t={t}
            />
          ),
        )}
      </div>
    </div>
  );
}

interface SubjectRowProps extends Pick<SubjectPickerProps, "onEnterSubject" | "t"> {
  subject: WorldSubjectRow;
  isSelected: boolean;
}

/**
 * With steady onEnterSubject and t, a new selection renders again just the row that loses it and
 * the row that gains it.
 */
const SubjectRow = memo(({ subject, isSelected, onEnterSubject, t }: SubjectRowProps) => {
  const { id, axes, lastStoryTime } = subject;
  const name = subjectDisplayName(subject);
  return (
    <Row
      as="button"
      className={styles.subject}
      title={name}
      aria-current={isSelected || undefined}
      lead={<AxisDots axes={axes} t={t} />}
      name={name}
      note={lastStoryTime === null ? t("worldState.neverWritten") : t("worldState.lastChangeAt", { t: lastStoryTime })}
      onClick={() => onEnterSubject(id)}
    />
  );
});
