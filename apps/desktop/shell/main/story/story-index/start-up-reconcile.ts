import { existsSync } from "node:fs";
import { join } from "node:path";
import { errorMessage, isVectorArmDegraded, type ResolvedModel } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import { PROJECT_FILE } from "../../workspace/project-document/document-store";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import type { EmbeddingCalls } from "./embedding-calls";
import type { RenewedProjects } from "./re-embed-all";
import { isRenewable, RENEWED_ENTRIES } from "./renewable-projects";
import type { SweepGate } from "./sweep-gate";
import { type EntryVectorTable, getCurrentVecDim } from "./vector-table";

export const DIM_PROBE_TEXT = "embedding-dim-probe";
export const PROBE_EMBEDDING: EmbeddingCalls = { taskType: "reconcile-embed", timeoutMs: 30_000, textsPerCall: 1 };

/** What `trim` leaves out, since SQL takes only the space for blank. */
export const BLANKS = "char(9, 10, 11, 12, 13, 32, 160, 12288, 65279)";

export interface StartUpReconcileNeeds {
  database: StoryDatabase;
  projectRepository: Pick<ProjectRepository, "listProjects">;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  vectorTable: EntryVectorTable;
  sweepGate: SweepGate;
  reindexAllForChangedModel: (renewed: RenewedProjects) => Promise<void>;
  log: Logger;
}

/**
 * Finds out, once a start, whether the vectors still fit the embedding model, and makes them anew when they do not: an
 * earlier run was interrupted, a provider did not answer, or the configuration was changed by hand. False when there is
 * something to do that could not be done now.
 */
export async function reconcileEmbeddingIndexOnStartup(needs: StartUpReconcileNeeds): Promise<boolean> {
  const { database, resolveEmbeddingModel, vectorTable, sweepGate, reindexAllForChangedModel, log } = needs;
  const db = database.getDb();
  if (!database.isSqliteVecAvailable()) {
    log.info("embedding reconcile: sqlite-vec unavailable — no vector arm, nothing to reconcile");
    return true;
  }
  const model = resolveEmbeddingModel();
  if (!model) {
    log.info("embedding reconcile: no embedding model configured — FTS-only is the expected state");
    return true;
  }
  const signals = readSignals(needs);
  if (!signals) {
    log.info("embedding reconcile: derived tables unavailable — nothing indexed yet");
    return true;
  }
  const { storyPending, storyModels } = totals(signals);
  const previousDim = getCurrentVecDim(db);
  if (!isVectorArmDegraded({ configuredModelId: model.modelId, pending: storyPending, storedModels: storyModels })) {
    log.info(
      { model: model.modelId, storyPending },
      "embedding reconcile: derived vector index healthy — no rebuild needed",
    );
    return true;
  }

  let probedDim: number;
  try {
    probedDim = await vectorTable.probeEmbeddingDim(model, [DIM_PROBE_TEXT], PROBE_EMBEDDING);
  } catch (err) {
    log.warn(
      { err, model: model.modelId },
      "embedding reconcile: dim probe failed — rebuild deferred to next launch (dogfood #39)",
    );
    return false;
  }
  if (sweepGate.isEmbeddingSweepInflight()) {
    log.info("embedding reconcile: another sweep is under way and renews the same entries");
    return false;
  }
  const dimFixed = vectorTable.ensureEntryVecDim(probedDim);
  const force = storyModels.some((stored) => stored !== model.modelId);
  log.warn(
    { model: model.modelId, probedDim, previousDim, dimFixed, force, storyPending },
    "embedding reconcile: stale vector index detected — re-running rebuild sweep (dogfood #39)",
  );
  // A table made anew has lost the vectors of all projects.
  const current = (dimFixed && readSignals(needs)) || signals;
  await sweepGate.runWithEmbeddingSweepGate(() => reindexAllForChangedModel(projectsToRenew(current, model.modelId)));
  log.info({ force }, "embedding reconcile: rebuild sweep finished");
  return true;
}

interface IndexSignals {
  /** How many entries wait for their vectors, by project. */
  pending: { projectId: string; count: number }[];
  models: { projectId: string; model: string }[];
}

function totals({ pending, models }: IndexSignals) {
  return {
    storyPending: pending.reduce((sum, { count }) => sum + count, 0),
    storyModels: [...new Set(models.map(({ model }) => model))],
  };
}

/** Each project is paid for by itself: one that was away while the model changed must not renew all the others. */
function projectsToRenew({ pending, models }: IndexSignals, modelId: string): RenewedProjects {
  const renewed = new Map(pending.map(({ projectId }) => [projectId, { force: false }]));
  for (const { projectId, model } of models) if (model !== modelId) renewed.set(projectId, { force: true });
  return renewed;
}

/**
 * Counts only what a sweep can renew. Anything else would stay as it is, and set off a new sweep, at the author's cost,
 * at each start.
 */
function readSignals({ database, projectRepository, log }: StartUpReconcileNeeds): IndexSignals | undefined {
  try {
    const projects = projectRepository.listProjects().filter(isRenewable);
    const idsOf = (some: typeof projects) => JSON.stringify(some.map(({ projectId }) => projectId));
    const values = {
      projects: idsOf(projects),
      // Cards are read from the project's document, and stay as they are while it is missing.
      withCards: idsOf(projects.filter(({ path }) => existsSync(join(path, PROJECT_FILE)))),
    };
    const renewed = `FROM tessary_entry
      WHERE project_id IN (SELECT value FROM json_each(@projects)) AND ${RENEWED_ENTRIES}`;
    const select = <Row>(sql: string) => database.getDb().prepare<[typeof values], Row>(sql).all(values);
    return {
      pending: select(
        `SELECT project_id AS projectId, count(*) AS count ${renewed}
           AND content_hash IS NULL AND trim(body_text, ${BLANKS}) <> ''
           AND (source_kind <> 'setting_card' OR project_id IN (SELECT value FROM json_each(@withCards)))
         GROUP BY project_id`,
      ),
      models: select(`SELECT DISTINCT project_id AS projectId, model ${renewed} AND model IS NOT NULL`),
    };
  } catch (error) {
    log.warn(
      { err: errorMessage(error) },
      'embedding reconcile: derived-index signals unreadable (db error, not "nothing indexed")',
    );
    return undefined;
  }
}
