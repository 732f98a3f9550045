/*
 * Times what a chapter chain works out around its model calls: appearance gaps, the brief of one
 * chapter, and the variables for the reviewers of plan and text. Fake read tools answer from
 * arrays in memory, and they must be registered before the first measurement. One run object
 * serves the last three and gains a draft between the two reviewers.
 */
import { assembleChapterChainArtifacts } from "@tessary/shared-contracts";
import { z } from "zod";
import { createBriefCompilerNode } from "../packages/desktop-agent/src/chapter-chain/brief/compile-brief";
import { buildBriefReviewerVars } from "../packages/desktop-agent/src/chapter-chain/brief-review";
import { buildReaderAuditVars } from "../packages/desktop-agent/src/chapter-chain/reader-audit";
import { fetchAppearanceGapStatsViaTools } from "../packages/desktop-agent/src/chapter-chain/story-reads/appearance-reads";
import { tagChinese } from "../packages/desktop-agent/src/chapter-chain/word-tagger";
import type { RunSnapshot } from "../packages/desktop-agent/src/contracts/chapter-chain";
import { toolRegistry } from "../packages/desktop-agent/src/tools/tool-registry";
import { mentionRow } from "../tests/support/mention-row";
import { sampleDocument } from "../tests/support/sample-project";
import { measure } from "./measure";

// The tools answer at once, so that only the chain's own work is measured.

const CHAPTERS = 3_000;
const MENTIONS_PER_CHAPTER = 20;

/**
 * Twenty rows in a row make a chapter, and card numbers step by 7 around 2,000: row 40 is card-280
 * in chapter 2. A card is mentioned 30 times; cards 2,000 to 2,999 below have a change but no
 * mention.
 */
const mentions = Array.from({ length: CHAPTERS * MENTIONS_PER_CHAPTER }, (_, at) =>
  mentionRow(`card-${(at * 7) % 2_000}`, Math.floor(at / MENTIONS_PER_CHAPTER)),
);
/** The last change of each subject. */
const patches = Array.from({ length: 3_000 }, (_, at) => ({
  subjectId: `card-${at}`,
  path: "/location",
  op: "replace",
  value: "渡口",
  axis: "physical",
  source: "derived",
  storyTime: at,
}));

function register(id: string, answer: (parameters: { episodeIds: string[] }) => Record<string, unknown>): void {
  toolRegistry.register({
    id,
    class: "read",
    description: "",
    parameters: z.unknown(),
    // The answer is spread after ok, so a fake tool could override it. The schema accepts
    // anything, hence the cast of the parameters.
    execute: async (parameters) => ({
      title: id,
      output: "",
      metadata: { ok: true, ...answer(parameters as { episodeIds: string[] }) },
    }),
  });
}
register("query_mentions", () => ({ rows: mentions }));
register("query_world_slice", () => ({ slices: [{ patches }] }));
register("build_world_snapshot", () => ({ snapshots: [] }));
// The end of a chapter's story time is read out of its id by dropping the first character: an id
// like e12 gives 12.
register("query_chapter_summary", ({ episodeIds }) => ({
  summaries: episodeIds.map((episodeId) => ({ episodeId, summary: {}, storyTimeEnd: Number(episodeId.slice(1)) })),
}));

await measure(
  "appearance gaps of 60,000 mentions and 3,000 subjects",
  () => fetchAppearanceGapStatsViaTools("/novel", CHAPTERS),
  { limitMs: 300 },
);

const document = sampleDocument({ chapters: CHAPTERS });
/**
 * Index 1,500, in the middle, so that outlines lie on both sides of the chapter.
 */
const episodeId = document.episode_outlines![CHAPTERS / 2]!.id;
/**
 * Copied, so the draft added further down lands in an object of the run's own.
 */
const artifacts = { ...assembleChapterChainArtifacts(document, episodeId, { goal: "对信" }) };
const run = { projectPath: "/novel", artifacts } as unknown as RunSnapshot;
await measure(
  "a chapter's brief out of 3,000 outlines",
  () => createBriefCompilerNode().run({ requirement: episodeId, run }),
  { limitMs: 50 },
);
await measure("what the reviewer of the plan is given", () => buildBriefReviewerVars(run), { limitMs: 50 });

// Set only now, so the plan's reviewer was measured without a draft. It has 19 × 200 = 3,800
// characters.
run.artifacts["draft.initial"] = { text: "贺四合上账册，合反了，又重新合了一次。".repeat(200) };
// The first call loads the dictionary.
tagChinese("渡口");
await measure("what the reviewer of the text is given", () => buildReaderAuditVars(run, { tagChinese }), {
  limitMs: 50,
});
