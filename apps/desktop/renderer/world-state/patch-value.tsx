import { isRecord, type JsonValue } from "@tessary/shared-contracts";
import styles from "./patch-value.module.css";
import { formatVad, splitSubjectRefs } from "./value-texts";
import type { WorldFunctions } from "./world-functions";

interface WorldPatchValueProps extends Pick<WorldFunctions, "layerLabel" | "resolveSubjectName" | "resolveSceneTitle"> {
  value: JsonValue | undefined;
  /** Without it, subjects are named but cannot be opened. */
  onSubjectClick?: (subjectId: string) => void;
}

/** A recorded value, however it is nested. */
export function WorldPatchValue({ value, ...functions }: WorldPatchValueProps) {
  if (value === undefined || value === null) return null;
  if (typeof value === "string") {
    return functions.resolveSceneTitle(value) ?? <SubjectText text={value} {...functions} />;
  }
  if (Array.isArray(value)) {
    return value.map((element, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: elements are known by their places
      <span key={at} className={styles.element}>
        <WorldPatchValue value={element} {...functions} />
      </span>
    ));
  }
  if (!isRecord(value)) return String(value);
  const feeling = formatVad(value);
  if (feeling !== null) return feeling;
  return Object.entries(value).map(([key, member]) => (
    <span key={key} className={styles.layer}>
      <small>{functions.layerLabel(key)}</small>
      <span>
        <WorldPatchValue value={member} {...functions} />
      </span>
    </span>
  ));
}

interface SubjectTextProps extends Omit<WorldPatchValueProps, "value" | "resolveSceneTitle"> {
  text: string;
}

function SubjectText({ text, resolveSubjectName, onSubjectClick }: SubjectTextProps) {
  return splitSubjectRefs(text).map((segment, at) => {
    if (segment.kind === "text") return segment.text;
    const { ref, subjectId } = segment;
    const name = resolveSubjectName(subjectId) ?? ref;
    return onSubjectClick ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text keep their places
      <button key={at} type="button" className={styles.subject} title={ref} onClick={() => onSubjectClick(subjectId)}>
        {name}
      </button>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text keep their places
      <span key={at} className={styles.subject}>
        {name}
      </span>
    );
  });
}
