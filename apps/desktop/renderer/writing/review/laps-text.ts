import type { PausedReview } from "../../agent-panel/records";
import type { Lookup } from "../../locales/translate";

/** How often the run has looked over its draft. The summary counts how often it went back: the first lap comes before. */
export const lapsText = ({ loopCount, capExhausted }: NonNullable<PausedReview["reviewSummary"]>, t: Lookup): string =>
  t(capExhausted ? "writing.review.final.loopsCapped" : "writing.review.final.loops", { n: loopCount + 1 });
