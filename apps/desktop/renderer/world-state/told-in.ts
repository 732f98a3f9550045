import { isFilledText, recordsIn } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";

/** The chapters in which a moment is told, by the episodes as the world's overview names them: "ep-3", or "ep-3..7". */
export function toldIn(epRange: string, episodeOutlines: unknown, t: Lookup): string | undefined {
  const [first = "", last] = epRange.split("..");
  const numberOf = (id: string) => {
    const index = recordsIn(episodeOutlines).find((episode) => episode.id === id)?.index;
    return typeof index === "number" ? String(index + 1) : undefined;
  };
  const from = numberOf(first);
  const to = last && (numberOf(last) ?? numberOf(first.replace(/\d+$/, last)));
  const chapters = [from, to].filter(isFilledText);
  return chapters.length > 0 ? t("worldState.toldIn", { n: chapters.join("–") }) : undefined;
}
