import type { Lookup } from "../locales/translate";

/** The first line of a version's note. One that the application took by itself begins with an English word. */
export const versionTitle = (message: string, t: Lookup): string =>
  (message.split("\n", 1)[0] ?? "").replace(/^snapshot:/, t("timeline.snapshot"));
