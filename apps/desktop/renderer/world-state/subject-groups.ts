import { groupByKey, type WorldSubjectRow } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";
import { subjectDisplayName, subjectTypeLabel } from "./world-labels";

export interface SubjectGroup {
  type: string;
  label: string;
  rows: WorldSubjectRow[];
}

const MAX_ACTIVE_SUBJECTS = 6;

/** The subjects that a search finds, by type; within a type those that changed last come first. */
export function groupSubjects(subjects: readonly WorldSubjectRow[], search: string, t: Lookup): SubjectGroup[] {
  const query = search.trim().toLowerCase();
  const isFound = (subject: WorldSubjectRow) =>
    subjectDisplayName(subject).toLowerCase().includes(query) || subject.id.toLowerCase().includes(query);
  const found = query ? subjects.filter(isFound) : subjects;
  return [...groupByKey(found, ({ type }) => type)].map(([type, rows]) => ({
    type,
    label: subjectTypeLabel(type, t),
    rows: rows.toSorted(latestFirst),
  }));
}

/** Who changed at the latest moment of the story or right before it. */
export function pickActiveSubjects(subjects: readonly WorldSubjectRow[], latestT: number | null): WorldSubjectRow[] {
  if (latestT === null) return [];
  const isActive = ({ lastStoryTime: last }: WorldSubjectRow) =>
    last !== null && last >= latestT - 1 && last <= latestT;
  return subjects.filter(isActive).toSorted(latestFirst).slice(0, MAX_ACTIVE_SUBJECTS);
}

/** Subjects that never changed come last. */
function latestFirst({ lastStoryTime: a }: WorldSubjectRow, { lastStoryTime: b }: WorldSubjectRow): number {
  if (a === null || b === null) return Number(a === null) - Number(b === null);
  return b - a;
}
