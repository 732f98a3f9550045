import { setImmediate as nextTurn } from "node:timers/promises";
import { groupByKey, isFilledText, recordsIn } from "@tessary/shared-contracts";
import { locateQuote } from "../chapter-chain/locate-quote";
import { callTool } from "../tools/call-tool";

const LEDGERS = {
  arcs: { query: "query_arc", update: "arc_ledger_update" },
  promises: { query: "query_promise", update: "promise_ledger_update" },
} as const;

/**
 * Takes out of a ledger what was read from a former text of the episode: the beats whose sentence the text has no longer.
 * Without a text, all that was read. What is planned for the episode stays. Never throws.
 */
export async function removeOutdatedBeats(
  ledger: keyof typeof LEDGERS,
  projectPath: string,
  { episodeIds, text }: { episodeIds: Iterable<string>; text?: string },
): Promise<void> {
  const { query, update } = LEDGERS[ledger];
  const outdated: string[] = [];
  for (const episodeId of episodeIds) {
    // With a folder, a whole book may go at once.
    await nextTurn();
    const warning = `${query} failed → beats of a former text may stay`;
    const { metadata } = await callTool(query, { episodeId }, { projectPath, warning });
    const told = groupByKey(recordsIn(metadata?.beats), (beat) => beat.episodeId).get(episodeId) ?? [];
    for (const { id, grounding, emergedFromGap } of told) {
      const quote = isFilledText(grounding) ? grounding : undefined;
      const isGone =
        text === undefined
          ? ledger === "arcs" || wasReadFromText({ grounding, emergedFromGap })
          : quote !== undefined && !locateQuote(text, quote);
      if (isGone && isFilledText(id)) outdated.push(id);
    }
  }
  if (outdated.length === 0) return;
  const actions = outdated.map((beatId) => ({ type: "remove_beat", beatId }));
  await callTool(
    update,
    { actions, autoApply: true },
    { projectPath, warning: `${update} failed → outdated beats stay` },
  );
}

/** Planned beats of a promise say neither. */
export function wasReadFromText({ grounding, emergedFromGap }: { grounding?: unknown; emergedFromGap?: unknown }) {
  return isFilledText(grounding) || emergedFromGap !== undefined;
}
