import { countFromZero } from "../record-rules/field-rules";

/** A range of a material's derived text. Ends are exclusive, and paragraphs are numbered through the whole text. */
export const textRange = {
  charStart: countFromZero,
  charEnd: countFromZero,
  paraStart: countFromZero,
  paraEnd: countFromZero,
};
