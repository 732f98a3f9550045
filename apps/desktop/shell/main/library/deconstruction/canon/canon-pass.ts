/*
 * Works through the canon domains of a job one after another, each as a unit that is finished,
 * skipped or stopped by itself. What the earlier passes found is read once and given to each
 * builder that runs; its drafts go through the write gate, are hashed and then stored under the
 * unit. A later run hashes the stored entries again and skips a domain found finished without
 * asking the model. The counts grow as the loop goes, so a run that ends early still reports what
 * it got done.
 */
import { DECON_CANON_DOMAINS, DECON_PASS_UNIT_ALL, type DeconCanonDomain } from "@tessary/shared-contracts";
import { hashDeconCanonOutput } from "../jobs/output-hashes";
import { NO_MODEL_CORE } from "../pass-frame/budgeted-call";
import { failPass, type OpenedPass, openPass, type PassForm, stopIfCancelled } from "../pass-frame/open-pass";
import type { PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { openUnit } from "../pass-frame/run-unit";
import type { BuildDomain, CanonAudit, CanonSources } from "./canon-domain";
import { assembleCharacterDomain } from "./characters";
import { assembleRecallDomain } from "./recall-domains";
import { assembleRelationshipDomain } from "./relationships";
import { assembleTimelineDomain } from "./timeline";
import { sanitizeDeconCanonEntries } from "./write-gate";

const FORM: PassForm = {
  pass: "p2",
  unreadable: "无法锚定 canon 基面",
  cutOff: { status: "failed", addition: "——已挂起，不落半程产物" },
};

const BUILDERS: Readonly<Record<DeconCanonDomain, BuildDomain>> = {
  world: assembleRecallDomain("world"),
  rule: assembleRecallDomain("rule"),
  character: assembleCharacterDomain,
  tone: assembleRecallDomain("tone"),
  timeline: assembleTimelineDomain,
  relationship: assembleRelationshipDomain,
};

interface CanonStats {
  /** Finished, those that were found finished included. */
  domains: number;
  skippedDomains: number;
  entries: number;
  audit?: CanonAudit;
}

/** Writes down what holds in the world of a novel, so that fan fiction can keep to it. */
export const runDeconP2: PassRunner = (jobId, deps) => {
  // Changed in place and handed over before the work starts: when the budget ends in the third
  // domain, the result still says `domains: 2`.
  const stats: CanonStats = { domains: 0, skippedDomains: 0, entries: 0 };
  return resultOf(stats, async () => {
    const pass = await openPass(jobId, deps, FORM);
    const sources = await readSources(pass);
    const { material } = pass.book;
    const provenance = {
      source: "decon" as const,
      materialId: material.materialId,
      bookTitle: material.name,
    };
    // One tally for all domains. It reaches the stats only after the loop, so a run that stops
    // halfway reports none.
    const audit: CanonAudit = {};
    for (const domain of DECON_CANON_DOMAINS) {
      let entryCount = 0;
      const unit = await openUnit(pass, domain, async () => {
        // Besides the hash, this reading supplies the entry count of a domain that is then
        // skipped.
        const stored = await deps.records.readDeconCanonEntries(jobId, domain);
        entryCount = stored.length;
        return hashDeconCanonOutput(stored);
      });
      if (unit) {
        const canon = { domain, unit, audit };
        const entries = await sanitizeDeconCanonEntries(canon, await BUILDERS[domain](canon, sources), provenance);
        // Must come from the entries after the gate, as they are stored, since the check above
        // hashes what it reads back. It is worked out beforehand because the function given to
        // `store` does not wait for anything.
        const outputHash = await hashDeconCanonOutput(entries);
        unit.store(`canon:${domain}`, () => {
          deps.records.replaceDeconCanonEntries(jobId, domain, entries);
          return outputHash;
        });
        entryCount = entries.length;
      } else stats.skippedDomains += 1;
      stats.domains += 1;
      stats.entries += entryCount;
    }
    stats.audit = audit;
  });
};

/** What the first passes have learnt. */
async function readSources(pass: OpenedPass): Promise<CanonSources> {
  const { jobId, book, job, deps } = pass;
  const { materialRef, derivedHash } = job;
  const facts = await deps.readChapterFacts(materialRef, derivedHash);
  // A cancel may have come while the facts were being read; it has to win over the failures below.
  stopIfCancelled(deps);
  if (facts.length === 0) {
    throw failPass(pass, "逐章 facts 不存在（tessary_decon_facts 无同指纹行）——先跑 P1b 再跑 P2");
  }
  if (deps.records.getDeconPassState(jobId, "p1c", DECON_PASS_UNIT_ALL)?.status !== "done") {
    throw failPass(pass, "P1c 聚合未完成（pass_state p1c 非 done）——先跑 P1c 再跑 P2");
  }
  // Checked before any domain is opened, so without a model even a job whose domains are all
  // finished fails here.
  if (!deps.generateText) throw failPass(pass, NO_MODEL_CORE);
  return { book, facts, entities: await deps.records.readDeconEntities(materialRef, derivedHash) };
}
