/*
 * Times the listing of a 3,000-chapter project together with its synopses. The prose lies in the
 * project folder, summaries and synopses in a database in the same temporary home, and
 * listChapters is handed the means to reach both. The project must be registered before any of its
 * rows are written, because they are stored under its id.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChapterStateSummary } from "@tessary/shared-contracts";
import { createDatabase } from "../apps/desktop/shell/main/ground/database/connection";
import { listChapters } from "../apps/desktop/shell/main/story/chapters/chapter-catalogue";
import { createWorldStore } from "../apps/desktop/shell/main/story/world-state/world-store";
import { createProjectRepository } from "../apps/desktop/shell/main/workspace/project-registry/project-repository";
import { openProjectDocuments } from "../tests/support/project-documents";
import { createRecordedLog } from "../tests/support/recorded-log";
import { makeSampleProject } from "../tests/support/sample-project";
import { measure } from "./measure";

// What an agent waits for that asks which chapters a long novel has.
const home = mkdtempSync(join(tmpdir(), "chapter-list-"));
const folder = join(home, "长夜");
const document = makeSampleProject({ folder, chapters: 3000 });
const { log } = createRecordedLog();
const database = createDatabase({ dataHome: home, resourcesDir: home, log });
const projectRepository = createProjectRepository(database);
const worldStore = createWorldStore(database);
/**
 * The folder doubles as the fingerprint, and it is all that listChapters is told about which
 * project is meant.
 */
const { projectId } = projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: folder });
/**
 * These 200 subjects go into every summary, 600,000 entries in sum, which makes it costly to read
 * the summaries whole.
 */
const dormant = Array.from({ length: 200 }, (_, at) => ({ subjectId: `subject-${at}`, lastStoryTime: at }));
// One transaction for the 6,000 writes; committing them one by one would make the preparation much
// slower.
database.transaction(() => {
  for (const [episodeIndex, { id: episodeId }] of (document.episode_outlines ?? []).entries()) {
    worldStore.upsertChapterSummary(projectId, {
      episodeId,
      episodeIndex,
      storyTimeEnd: episodeIndex,
      tokenEstimate: 0,
      truncated: false,
      patchRowidHigh: 0,
      summary: { storyTimeStart: episodeIndex, dormant } as unknown as ChapterStateSummary,
    });
    worldStore.writeSynopsis(projectId, episodeId, "林晚在雨夜上岛，发现灯塔里的灯是空的。".repeat(5));
  }
});

const needs = { projectRepository, worldStore, projectDocuments: openProjectDocuments(home, { log }), log };
const files = document.novel?.chapters.map(({ sections }) => join(folder, sections[0]?.content_file ?? "")) ?? [];
// The first listing stays outside the clock, so the figure tells what a repeated one takes.
await listChapters(needs, folder);
await measure("3,000 chapters listed with their synopses", () => listChapters(needs, folder), {
  limitMs: 1000,
  baseline: () => files.map((file) => readFileSync(file)),
});
// Closed before the folder goes, since some systems refuse to delete a file that is still open.
database.closeDb();
rmSync(home, { recursive: true });
