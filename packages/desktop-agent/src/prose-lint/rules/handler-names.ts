/** The detectors written in code that a handler rule may name. */
export const HANDLER_NAMES = [
  "not-is-comparison",
  "period-stutter",
  "overcompressed-prose",
  "low-connective-density",
  "quote-emphasis",
  "long-paragraph",
] as const;

export type HandlerName = (typeof HANDLER_NAMES)[number];
