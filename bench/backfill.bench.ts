/*
 * Measures how long a backfill takes to find its chapters in a sample project of 3,000. The
 * runtime gets a chapter chain that fails at once, so no time goes into a model. The project lies
 * in a temporary folder that is removed at the end.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChapterChain } from "../packages/desktop-agent/src/contracts/chapter-chain";
import { createWorkflowRuntime } from "../packages/desktop-agent/src/workflow/workflow-runtime";
import { makeSampleProject } from "../tests/support/sample-project";
import { measure } from "./measure";

// All that goes on before the first model call of a backfill: finding its twenty chapters in a long novel.
const projectPath = mkdtempSync(join(tmpdir(), "backfill-"));
const document = makeSampleProject({ folder: projectPath, chapters: 3000 });
const files = document.novel?.chapters.slice(0, 20).map(({ sections }) => sections[0]?.content_file ?? "") ?? [];

/**
 * runBackfill has to take this rejection in itself, as the bare await below would otherwise end
 * the bench.
 */
const backfillWorldState: ChapterChain["backfillWorldState"] = () => Promise.reject(new Error("no model"));
const runtime = createWorkflowRuntime({ chapterChain: { backfillWorldState } as ChapterChain });
const session = runtime.createSession({ agentName: "writer", projectPath });

// A first run outside the clock, so that one-time costs do not count.
await runtime.runBackfill(session.id);
await measure("chapters of a backfill found among 3,000", () => runtime.runBackfill(session.id), {
  limitMs: 500,
  // Plainly reads the first section of the first twenty chapters, for comparison.
  baseline: () => files.map((file) => readFileSync(join(projectPath, file), "utf8")),
});
rmSync(projectPath, { recursive: true });
