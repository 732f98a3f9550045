/*
 * Asks the query_mentions tool for its signals and puts names in place of ids, so that the leader
 * can speak of them to the author. The answer is narrowed twice: raw metadata becomes ok,
 * no_project or unavailable, and these become info, silent or degraded. Malformed episodes and
 * signals are dropped singly and do not spoil the rest.
 */
import { isFilledText, isRecord, listOf, recordsIn } from "@tessary/shared-contracts";
import { callTool } from "../tools/call-tool";
import { loadNamesForLeader } from "./project-loaders";
import type { EpisodeMentionSignals, MentionSignals } from "./session-state";

/** Where the cast that the writer declared and the last chapters disagree, in the author's names. */
export async function loadMentionSignalsForLeader(projectPath: string): Promise<MentionSignals> {
  if (!projectPath) return { kind: "silent" };
  const recent = await fetchRecentMentionSignalsViaTool(projectPath);
  if (recent.kind === "no_project") return { kind: "silent" };
  if (recent.kind === "unavailable") return { kind: "degraded" };
  // Names are loaded only when there is something to name. If they cannot be had, or an id is
  // unknown, the id itself is shown.
  const names = recent.episodes.length > 0 ? await loadNamesForLeader(projectPath) : null;
  const named = (id: string) => names?.get(id) ?? id;
  // Only the ids inside the signals are replaced. The outer episodeId stays an id.
  const episodes = recent.episodes.map(({ episodeId, signals }) => ({
    episodeId,
    signals: signals.map((signal) => ({
      ...signal,
      ...(signal.episodeId && { episodeId: named(signal.episodeId) }),
      ...(signal.entryId && { entryId: named(signal.entryId) }),
    })),
  }));
  return { kind: "info", info: { episodes, total: episodes.flatMap(({ signals }) => signals).length } };
}

export type RecentMentionSignals =
  | { kind: "ok"; episodes: EpisodeMentionSignals[] }
  | { kind: "no_project" }
  | { kind: "unavailable" };

/** The ledger lies in the main process's database, which agents reach through its tool alone. Never throws. */
export async function fetchRecentMentionSignalsViaTool(projectPath: string): Promise<RecentMentionSignals> {
  const { metadata } = await callTool(
    "query_mentions",
    { view: "signals" },
    {
      projectPath,
      warning: "fetchRecentMentionSignalsViaTool: query_mentions signals view failed → graceful unavailable",
    },
  );
  // Tested before ok, because this answer carries ok: false as well and would otherwise pass for a
  // failure.
  if (metadata?.reason === "project_not_registered") return { kind: "no_project" };
  if (metadata?.ok !== true || !Array.isArray(metadata.episodes)) return { kind: "unavailable" };
  return { kind: "ok", episodes: recordsIn(metadata.episodes).flatMap(readEpisode) };
}

function readEpisode({ episodeId, signals }: Record<string, unknown>): EpisodeMentionSignals[] {
  const readable = listOf(signals).filter(isMentionSignal);
  // An episode without an id, or with no readable signal left, yields an empty array, which
  // flatMap removes.
  return isFilledText(episodeId) && readable.length > 0 ? [{ episodeId, signals: readable }] : [];
}

function isMentionSignal(signal: unknown): signal is EpisodeMentionSignals["signals"][number] {
  // An empty episodeId passes, and the renaming above leaves it as it is.
  return isRecord(signal) && isFilledText(signal.kind) && typeof signal.episodeId === "string";
}
