/*
 * Times the derivation status of a project whose 3,000 chapters have a stored summary. One summary
 * is made by the tool itself and serves as the pattern for the rows that are then written straight
 * to the store.
 */
import { createDerivationStatus } from "../apps/desktop/shell/main/agents/chapter-chain/derivation-status";
import { openChapterLedgers } from "../tests/support/chapter-ledgers";
import { sampleDocument } from "../tests/support/sample-project";
import { measure } from "./measure";

const ledgers = await openChapterLedgers();
const { folder, projectId, worldStore, database, call, plan, close } = ledgers;
const document = sampleDocument({ chapters: 3_000, charactersPerChapter: 4_000 });
plan(document);
const episodeIds = document.episode_outlines?.map(({ id }) => id) ?? [];
await call("materialize_chapter_summary", { episodeId: episodeIds[0] });
const [stored] = worldStore.listChapterSummaries(projectId);
if (!stored) throw new Error("No summary to begin with");
// A summary of a novel in full swing takes some 20,000 characters.
const characterEndStates = Array.from({ length: 40 }, (_, place) => ({
  subjectId: `character:${place}`,
  name: "林晚",
  type: "character",
  state: { at: "断桥".repeat(200) },
}));
database.transaction(() => {
  for (const [episodeIndex, episodeId] of episodeIds.entries()) {
    // The later keys win over the pattern's. Forty end states of 400 characters give a summary its
    // bulk: 16,000 characters before names and keys.
    const summary = { ...stored.summary, episodeId, characterEndStates } as unknown as typeof stored.summary;
    worldStore.upsertChapterSummary(projectId, { ...stored, episodeId, episodeIndex, summary });
  }
});

/**
 * The path check is replaced by a function that accepts anything, so it adds no time.
 */
const status = createDerivationStatus({ ...ledgers, allowedPaths: { assertSafePath: () => undefined } });
// Left out of the clock, so the figure tells what a repeated call takes.
await status({ projectPath: folder });
await measure("which of 3,000 chapters are read back", () => status({ projectPath: folder }), { limitMs: 50 });
await close();
