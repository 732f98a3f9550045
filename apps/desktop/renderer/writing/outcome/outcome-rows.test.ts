/*
 * Checks how timeline entries become the rows of a finished run and the diagnostic text of a
 * failed one. Small builders make entries and summaries, and the tests compare whole results, so
 * an extra row or a changed order fails too.
 */
import type { ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import type { ChainRunState, ChainTimelineEntry } from "../../agent-panel/records";
import type { ChapterRecord } from "../../store/chapter-files/chapter-record";
import { diagnosticText, projectOutcomeErrorLines, projectOutcomeRows } from "./outcome-rows";

type Status = ChainTimelineEntry["status"];
/**
 * The sequence number and time are the same for every entry, so only the position in the array
 * tells which entry of a node is its last.
 */
const entry = (nodeId: string, summary: ChainNodeArtifactSummary, status: Status = "done"): ChainTimelineEntry => ({
  nodeId,
  summary,
  status,
  seq: 1,
  tools: [],
  reasoning: [],
  at: 1,
});
/**
 * The list stays empty while the total is set, which shows that counts come from the total and not
 * from the length of the list.
 */
const items = (total: number): ChainNodeArtifactSummary => ({ kind: "items", label: "", items: [], total });
const line = (text: string): ChainNodeArtifactSummary => ({ kind: "line", line: text });

/**
 * The second chapter has no sections and therefore no file to point to.
 */
const novelChapters = [
  { id: "c1", sections: [{ contentFile: "chapters/一.md" }] },
  { id: "c2", sections: [] },
] as unknown as ChapterRecord[];
const rowsOf = (entries: ChainTimelineEntry[], candidate: string | null, reviewedChapterId?: string) =>
  projectOutcomeRows({ entries, pendingChapterCandidateChapterId: candidate, reviewedChapterId, novelChapters });

it("tells what a run left behind by the last word of each node", () => {
  const entries = [
    ...[entry("world-extractor-physical", items(9)), entry("world-extractor-physical", items(0))],
    ...[entry("world-extractor-factional", items(3)), entry("world-extractor-emotional", line("没有"))],
    ...[entry("promise-emergence-node", items(2)), entry("promise-emergence-node", line("没有新伏笔"))],
    ...[entry("story-sync-agent", line("两处")), entry("arc-emergence-node", line("起"))],
  ];
  // The physical extractor's 9 is replaced by its later 0, the factional one adds 3, and the
  // emotional one ended on a line and adds nothing: 0 + 3 = 3. The promise node also ended on a
  // line, so it gives a note and no count. Notes come in the order of the table in the code, not
  // in that of the entries.
  expect(rowsOf(entries, "c1", "c2")).toEqual({
    prose: { chapterId: "c1", path: "chapters/一.md" },
    counts: [{ metric: "worldEvents", count: 3 }],
    notes: [
      { metric: "arcBeats", line: "起" },
      { metric: "promiseNote", line: "没有新伏笔" },
      { metric: "storySync", line: "两处" },
    ],
  });
  // The reviewed chapter is found, but without a section it has no path, so there is no prose row.
  expect(rowsOf([], null, "c2")).toEqual({ prose: null, counts: [], notes: [] });
});

it("writes down a failure for whoever looks into it", () => {
  // Two of the four entries give a line: the first is done, and the third failed with items
  // instead of a line.
  const lines = projectOutcomeErrorLines([
    ...[entry("lint-node", line("好")), entry("draft-writer-agent", line("no key"), "error")],
    ...[entry("route-agent", items(1), "error"), entry("route-agent", line("cap"), "blocked")],
  ]);
  const run = { status: "error", errorNodeId: null, currentNodeId: "route-agent", completedNodes: ["a", "b"] };
  expect(diagnosticText("s1", run as ChainRunState, lines)).toBe(
    "chain session: s1\nstatus: error\nerrorNode: route-agent\ncompletedNodes: a, b\nerror: no key\nerror: cap",
  );
  // With both node ids null and nothing completed, the placeholders appear, and without error
  // lines the text ends there.
  const early = { ...run, currentNodeId: null, completedNodes: [] } as unknown as ChainRunState;
  expect(diagnosticText("s1", early, [])).toMatch(/errorNode: unknown\ncompletedNodes: \(none\)$/);
});
