import { toldText } from "../locales/told-text";
import type { Lookup } from "../locales/translate";

/** The first line of a version's note. One that the application took by itself begins with an English word. */
export function versionTitle(message: string, t: Lookup): string {
  const title = (message.split("\n", 1)[0] ?? "").replace(/^snapshot:/, t("timeline.snapshot"));
  return toldText(title, t, "version.") ?? title;
}
