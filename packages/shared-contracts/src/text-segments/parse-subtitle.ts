/*
 * Hands subtitle text to the reader for its format, with a guard that narrows a plain string to a
 * known format first.
 */
import { parseAss } from "./subtitle-ass";
import { parseSrt, parseVtt } from "./subtitle-blocks";
import type { SubtitleParse } from "./subtitle-cues";

const SUBTITLE_FORMATS = ["srt", "vtt", "ass"] as const;
export type SubtitleFormat = (typeof SUBTITLE_FORMATS)[number];

export const isSubtitleFormat = (format: string): format is SubtitleFormat =>
  SUBTITLE_FORMATS.some((known) => known === format);

/** Reads what it can and says in its notes what it had to skip. */
export function parseSubtitle(content: string, format: SubtitleFormat): SubtitleParse {
  switch (format) {
    case "srt":
      return parseSrt(content);
    case "vtt":
      return parseVtt(content);
    case "ass":
      return parseAss(content);
    default:
      // A format added to the list without a case here no longer narrows to never, so it fails to
      // compile.
      throw new Error(`parseSubtitle: 未知字幕格式 ${format satisfies never}`);
  }
}
