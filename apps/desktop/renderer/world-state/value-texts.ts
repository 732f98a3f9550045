import { isRecord } from "@tessary/shared-contracts";

export type TextSegment = { kind: "text"; text: string } | { kind: "ref"; ref: string; subjectId: string };

const SUBJECT_REF_PREFIX = "subject://";
const SUBJECT_REF_PATTERN = /subject:\/\/[\w:-]+/g;

/** Parts a text at the subjects that it names by their ids. */
export function splitSubjectRefs(text: string): TextSegment[] {
  const segments: TextSegment[] = [];
  let end = 0;
  const takeText = (to: number) => {
    if (to > end) segments.push({ kind: "text", text: text.slice(end, to) });
  };
  for (const { 0: ref, index } of text.matchAll(SUBJECT_REF_PATTERN)) {
    takeText(index);
    segments.push({ kind: "ref", ref, subjectId: ref.slice(SUBJECT_REF_PREFIX.length) });
    end = index + ref.length;
  }
  takeText(text.length);
  return segments;
}

/** A feeling as its three measures: valence, arousal, dominance. Null for any other value. */
export function formatVad(value: unknown): string | null {
  if (!isRecord(value)) return null;
  const measures = ["v", "a", "d"].map((name) => [name, value[name]] as const);
  if (!measures.every(([, measure]) => Number.isFinite(measure))) return null;
  return measures.map(([name, measure]) => `${name} ${measure}`).join(" · ");
}
