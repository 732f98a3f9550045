/*
 * Joins the names noted in the chapters into entities and replaces the stored entities of the
 * novel with them. Names are first counted, then paired: some pairs are settled by code, the
 * others are put to a model in batches. Groups are built from both kinds of pair, and each group
 * becomes one entity after a look at which names occur in the text. Everything is one unit, stored
 * at the very end, so a run that stops before that leaves the stored entities as they were. The
 * facts of the chapters must be there before it starts.
 */
import { batchesOf, compareCodeUnits, DECON_PASS_UNIT_ALL } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import { hashDeconEntitiesOutput } from "../jobs/output-hashes";
import { askInBatches } from "../pass-frame/ask-in-batches";
import { askTwice } from "../pass-frame/ask-twice";
import { openPass, type PassForm } from "../pass-frame/open-pass";
import type { PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { type DeconUnit, openUnit } from "../pass-frame/run-unit";
import { type AdjudicationPair, clusterDeconAliasCandidates } from "./alias-pairs";
import {
  buildDeconAdjudicationUserPrompt,
  DECON_P1C_ADJUDICATE_SYSTEM_PROMPT,
  describeObservation,
  parseDeconAdjudicationResponse,
  REJECTED_ADJUDICATION,
} from "./alias-prompt";
import { buildDeconEntityObservations, type EntityObservation } from "./entity-observations";
import { buildDeconEntity, findNamesInText, type MergedEntity, mergeDeconAliasGroups } from "./merge-names";

const DECON_P1C_ADJUDICATE_BATCH_SIZE = 30;
const DECON_P1C_ADJUDICATE_MAX_TOKENS = 8192;

const FORM: PassForm = {
  pass: "p1c",
  isOneUnit: true,
  unreadable: "无法锚定聚合基面",
  cutOff: { status: "failed", addition: "——已挂起" },
};

const newStats = () => ({
  observedNames: 0,
  droppedCollective: 0,
  clusters: 0,
  mergedClusters: 0,
  adjudicationAttempts: 0,
  adjudicationApproved: 0,
  entities: 0,
  hallucinationFiltered: 0,
  droppedAliases: 0,
});
type Stats = ReturnType<typeof newStats>;

/** Makes entities of the names in all chapters: one person may have several. */
export const runDeconP1c: PassRunner = (jobId, deps) => {
  const stats = newStats();
  return resultOf(stats, async () => {
    const pass = await openPass(jobId, deps, FORM);
    const { materialRef, derivedHash } = pass.job;
    const { records, log } = deps;
    let storedCount = 0;
    const unit = await openUnit(pass, DECON_PASS_UNIT_ALL, async () => {
      const stored = await records.readDeconEntities(materialRef, derivedHash);
      storedCount = stored.length;
      // No stored rows count as no output, so an empty result is not reported as something to be
      // compared.
      return storedCount > 0 ? hashDeconEntitiesOutput(stored) : undefined;
    });
    if (!unit) {
      // Nothing was counted in this run, so the three figures are filled from the number of stored
      // entities; the others stay at 0.
      Object.assign(stats, { observedNames: storedCount, clusters: storedCount, entities: storedCount });
      return;
    }
    const facts = await deps.readChapterFacts(materialRef, derivedHash);
    if (facts.length === 0) throw unit.fail("逐章 facts 不存在（tessary_decon_facts 无同指纹行）——先跑 P1b 再跑 P1c");
    const { observations, droppedCollective } = await buildDeconEntityObservations(facts);
    stats.observedNames = observations.length;
    stats.droppedCollective = droppedCollective;

    const groups = await groupNames(unit, observations, stats);
    const merged = await mergeGroups(groups, pass.book.derived, stats);
    // The keys of the novel go into each row before hashing, so that the hash is taken over rows
    // of the same shape as those written.
    const entities = merged.map((entity) => ({ materialRef, derivedHash, ...entity }));
    const outputHash = hashDeconEntitiesOutput(entities);
    unit.store("entity:all", () => {
      records.replaceDeconEntities(materialRef, derivedHash, entities);
      return outputHash;
    });
    const { hallucinationFiltered, droppedAliases } = stats;
    if (hallucinationFiltered > 0) {
      const warning =
        "decon p1c: entities with zero text presence kept as audit rows (hallucinationFiltered) - excluded from downstream";
      log.warn({ jobId, hallucinationFiltered }, warning);
    }
    if (droppedAliases > 0) log.warn({ jobId, droppedAliases }, "decon p1c: aliases absent from text dropped");
  });
};

/** Those of one entity together. What code cannot tell, the model is asked. */
async function groupNames(
  unit: DeconUnit,
  observations: readonly EntityObservation[],
  stats: Stats,
): Promise<EntityObservation[][]> {
  // The observations come sorted by name and a Map keeps that order, so the names reach the
  // merging in a fixed order too.
  const byName = new Map(observations.map((observation) => [observation.name, observation]));
  const { autoPairs, pendingAdjudication } = await clusterDeconAliasCandidates(observations);
  let approved: AdjudicationPair[] = [];
  // A novel in which code settles all pairs gets through without a model, which is why the model
  // is required only here.
  if (pendingAdjudication.length > 0) {
    unit.requireModel();
    const { jobId, deps } = unit.pass;
    deps.log.info({ jobId, pairs: pendingAdjudication.length }, "decon p1c: asking about pairs of names");
    try {
      approved = await adjudicate(unit, pendingAdjudication, byName);
    } finally {
      // Counted even when the questions fail, so that the result of a failed run shows what was
      // asked.
      stats.adjudicationAttempts = unit.caller.attempts;
    }
    stats.adjudicationApproved = approved.length;
  }
  // Every name goes in, not only those in a pair, so that a name without any alias still becomes a
  // group of its own.
  const groups = mergeDeconAliasGroups([...byName.keys()], [...autoPairs, ...approved]);
  return groups.map((names) => names.flatMap((name) => byName.get(name) ?? []));
}

async function mergeGroups(
  groups: readonly EntityObservation[][],
  text: string,
  stats: Stats,
): Promise<MergedEntity["entity"][]> {
  // One search for the names of all groups together; each group then looks up its own names in the
  // shared result.
  const namesInText = await findNamesInText(
    groups.flatMap((group) => group.map(({ name }) => name)),
    text,
  );
  const entities = await mapInTurns(groups, (group) => {
    const { entity, droppedAliases } = buildDeconEntity(group, namesInText);
    // A group of one name is an entity but no merge, so it does not count here.
    if (group.length > 1) stats.mergedClusters += 1;
    // An entity that the text does not bear out is counted and still returned; it stays in the
    // list with its mark.
    if (entity.audit.hallucinationFiltered) stats.hallucinationFiltered += 1;
    stats.droppedAliases += droppedAliases;
    return entity;
  });
  stats.clusters = stats.entities = entities.length;
  // Sorted before the caller takes the hash, so the hash does not depend on the order of the
  // groups.
  return entities.sort((a, b) => compareCodeUnits(a.canonicalName, b.canonicalName));
}

/** The pairs that are one entity. A pair that the model passes over is not. */
async function adjudicate(
  unit: DeconUnit,
  pairs: readonly AdjudicationPair[],
  byName: ReadonlyMap<string, EntityObservation>,
): Promise<AdjudicationPair[]> {
  // A name can stand in many pairs, and describing it sorts its chapters each time. The text is
  // therefore made once per name and shared by all batches.
  const descriptions = new Map<string, string>();
  const describe = (name: string): string => {
    const observation = byName.get(name);
    const description = descriptions.get(name) ?? (observation ? describeObservation(observation) : name);
    descriptions.set(name, description);
    return description;
  };
  const batches = batchesOf(pairs, DECON_P1C_ADJUDICATE_BATCH_SIZE);
  const replies = await askInBatches(unit, batches, async (batch) => {
    // Only the ids of this batch are allowed, so a verdict on a pair from another batch makes the
    // reply invalid.
    const pairIds = new Set(batch.map(({ pairId }) => pairId));
    const answer = await askTwice(unit, {
      slot: "review-judge",
      system: DECON_P1C_ADJUDICATE_SYSTEM_PROMPT,
      user: buildDeconAdjudicationUserPrompt(batch, describe),
      maxTokens: DECON_P1C_ADJUDICATE_MAX_TOKENS,
      label: "别名裁决",
      repeats: "anything",
      parse: (reply) => parseDeconAdjudicationResponse(reply, pairIds),
      correction: REJECTED_ADJUDICATION,
      rejected: "别名裁决两次整体拒收（集外/重复编号或坏形状——约束式校验失败），不硬给归并",
      warning: "decon p1c: adjudication response rejected (out-of-set, duplicate or malformed) - retrying once",
    });
    if (!answer.ok) throw unit.endOn(answer);
    return answer.reply;
  });
  // Replies are matched to batches by position. With verdicts true for pair 0, false for pair 1
  // and none for pair 2, only pair 0 is returned, as both false and undefined fail the filter.
  return batches.flatMap((batch, at) => batch.filter(({ pairId }) => replies[at]?.get(pairId)));
}
