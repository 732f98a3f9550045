import { isRecord, listOf, type OutlinePhase } from "@tessary/shared-contracts";
import { chapterInBounds } from "../store/scene-graph/scene-chapters";
import "./volume-bands.css";

/** Chapters of one volume that follow each other; both columns included. */
export interface VolumeBand {
  /** Null for chapters that belong to no known volume. */
  phaseId: string | null;
  title: string;
  fromCol: number;
  toCol: number;
}

const VOLUME_COLOURS = 3;

export function volumeBandsFromEpisodes(episodes: unknown, phases: readonly OutlinePhase[]): VolumeBand[] {
  const volumes = buildChapterVolumeKey(episodes, phases);
  const titles = new Map(phases.map(({ id, title }) => [id, title]));
  const chapterCount = [...volumes.keys()].reduce((count, chapter) => Math.max(count, chapter + 1), 0);
  const bands: VolumeBand[] = [];
  for (let chapter = 0; chapter < chapterCount; chapter++) {
    const phaseId = volumes.get(chapter) ?? null;
    const band = bands.at(-1);
    if (band?.phaseId === phaseId) band.toCol = chapter;
    else bands.push({ phaseId, title: titles.get(phaseId ?? "") ?? "", fromCol: chapter, toCol: chapter });
  }
  return bands;
}

/** The volume of each chapter that has an episode; null when it names none of the phases. */
export function buildChapterVolumeKey(
  episodes: unknown,
  phases: readonly OutlinePhase[],
): ReadonlyMap<number, string | null> {
  const known = new Set(phases.map(({ id }) => id));
  const volumes = new Map<number, string | null>();
  for (const episode of listOf(episodes)) {
    if (!isRecord(episode) || typeof episode.index !== "number" || !chapterInBounds(episode.index)) continue;
    const phase = episode.phase_ref;
    volumes.set(episode.index, typeof phase === "string" && known.has(phase) ? phase : null);
  }
  return volumes;
}

/** Undefined for a band without a volume. Two bands of one volume look alike. */
export function volumeBandColorIndex({ phaseId }: VolumeBand, phases: readonly OutlinePhase[]): number | undefined {
  const place = phases.findIndex(({ id }) => id === phaseId);
  return place < 0 ? undefined : place % VOLUME_COLOURS;
}

/** Gives an element `--band`. */
export function bandColorClass(band: VolumeBand, phases: readonly OutlinePhase[]): string {
  const colour = volumeBandColorIndex(band, phases);
  return colour === undefined ? "volume-band--unassigned" : `volume-band--v${colour}`;
}

export const bandTitle = ({ phaseId, title }: VolumeBand, unassignedText: string): string =>
  phaseId === null ? unassignedText : title;
