import { isFilledText, recordsIn, saysTheSame } from "@tessary/shared-contracts";
import { useCallback, useEffect, useRef, useState } from "react";
import { useAppStore } from "../store/use-app-store";

/** The phase that was worked on last, by whomever. Its block is open when the page opens again. */
let recorded: string | null = null;

export const recordActivePhase = (phaseId: string): void => {
  recorded = phaseId;
};
export const getRecordedActivePhase = (): string | null => recorded;

export function useActivePhase(): { activePhase: string | null; trackActivePhase: (phaseId: string) => void } {
  const [activePhase, setActivePhase] = useState(getRecordedActivePhase);
  const trackActivePhase = useCallback((phaseId: string) => {
    recordActivePhase(phaseId);
    setActivePhase(phaseId);
  }, []);
  return { activePhase, trackActivePhase };
}

/** A changed episode makes its phase the active one, whoever changed it. */
export function useChangedEpisodes(trackActivePhase: (phaseId: string) => void): void {
  const episodes = useAppStore((state) => state.creativeFields.episode_outlines);
  const seen = useRef<unknown>(undefined);
  useEffect(() => {
    const phaseId = latestChangedEpisodePhase(seen.current, episodes);
    seen.current = episodes;
    if (phaseId !== null) trackActivePhase(phaseId);
  }, [episodes, trackActivePhase]);
}

/** The last phase of `next` that is new or says something else than in `previous`. */
export function latestChangedPhaseId(previous: unknown, next: unknown): string | null {
  return textIn(changedRecords(previous, next).at(-1), "id");
}

/** The phase of the last new or changed episode, or else of the last one that was removed. */
export function latestChangedEpisodePhase(previous: unknown, next: unknown): string | null {
  const isPlaced = (episode: StoredRecord) => textIn(episode, "phase_ref") !== null;
  const changed = changedRecords(previous, next).findLast(isPlaced);
  return textIn(changed ?? missingRecords(previous, next).findLast(isPlaced), "phase_ref");
}

type StoredRecord = Record<string, unknown>;

function changedRecords(previous: unknown, next: unknown): StoredRecord[] {
  if (!Array.isArray(previous) || !Array.isArray(next)) return [];
  const known = new Map(withId(previous).map((record) => [record.id, record]));
  return withId(next).filter((record) => {
    const before = known.get(record.id);
    return !before || !saysTheSame(before, record);
  });
}

function missingRecords(previous: unknown, next: unknown): StoredRecord[] {
  if (!Array.isArray(previous) || !Array.isArray(next)) return [];
  const left = new Set(withId(next).map(({ id }) => id));
  return withId(previous).filter(({ id }) => !left.has(id));
}

const withId = (records: unknown[]) => recordsIn(records).filter(({ id }) => typeof id === "string");

function textIn(record: StoredRecord | undefined, name: string): string | null {
  const value = record?.[name];
  return isFilledText(value) ? value : null;
}
