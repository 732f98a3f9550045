import { isRecord } from "@tessary/shared-contracts";

export type TextSegment = { kind: "text"; text: string } | { kind: "ref"; ref: string; subjectId: string };

const SUBJECT_REF_PREFIX = "subject://";
const SUBJECT_REF_PATTERN = /subject:\/\/[\w:-]+/g;
/** Nothing tells where a name in another script ends, unless the text is nothing but the reference. */
const ONLY_SUBJECT_REF = /^subject:\/\/[\p{L}\p{N}_:·-]+$/u;

/** Parts a text at the subjects that it names by their ids. */
export function splitSubjectRefs(text: string): TextSegment[] {
  if (ONLY_SUBJECT_REF.test(text)) return [refSegment(text)];
  const segments: TextSegment[] = [];
  let end = 0;
  const takeText = (to: number) => {
    if (to > end) segments.push({ kind: "text", text: text.slice(end, to) });
  };
  for (const { 0: ref, index } of text.matchAll(SUBJECT_REF_PATTERN)) {
    takeText(index);
    segments.push(refSegment(ref));
    end = index + ref.length;
  }
  takeText(text.length);
  return segments;
}

const refSegment = (ref: string): TextSegment => ({
  kind: "ref",
  ref,
  subjectId: ref.slice(SUBJECT_REF_PREFIX.length),
});

/** A feeling as its three measures: valence, arousal, dominance. Null for any other value. */
export function formatVad(value: unknown): string | null {
  if (!isRecord(value)) return null;
  const measures = ["v", "a", "d"].map((name) => [name, value[name]] as const);
  if (!measures.every(([, measure]) => Number.isFinite(measure))) return null;
  return measures.map(([name, measure]) => `${name} ${measure}`).join(" · ");
}
