/*
 * Asks a model how far the hits of each rule in the last full report are real faults. A text
 * thread condenses the report into a projection, which supplies both the prompt and the set of
 * known rule ids. The reply is checked against that set, and a reply that can't be parsed earns
 * one more try. Problems on the way are logged or swallowed and come back as a degraded result,
 * which differs from an empty list that is not degraded.
 */
import { AUTOMATIC_MODEL, assignmentCallOptions, type LintProjection, resolveTaskModel } from "@tessary/desktop-agent";
import {
  bracketSpan,
  errorMessage,
  isFilledText,
  type LintClassifyResult,
  type LintVerdict,
  parseJson,
  recordOf,
  recordsIn,
} from "@tessary/shared-contracts";
import type { ModelGateway } from "../../models/model-gateway/model-gateway";
import { type ModelResolution, ModelResolutionError } from "../../models/model-gateway/resolve-model";
import { generateSlotText } from "../../models/model-gateway/slot-text";
import { buildClassifyPrompt, LINT_CLASSIFY_RETRY_NUDGE, LINT_CLASSIFY_SYSTEM_PROMPT } from "./classify-prompt";
import { lintFullReportPath } from "./full-report";
import { projectReportJob } from "./lint-jobs";
import { type ManuscriptNeeds, namedProject, refusePath } from "./open-manuscript";

export interface ClassifyNeeds extends ManuscriptNeeds {
  modelGateway: Pick<ModelGateway, "handleGenerateText">;
  models: Pick<ModelResolution, "resolveModel">;
}

/**
 * Means that no judgement was reached. Empty verdicts with degraded false mean that there was
 * nothing to judge or that no verdict in the reply held up.
 */
const LINT_CLASSIFY_DEGRADED: LintClassifyResult = { verdicts: [], degraded: true };
const LINT_CLASSIFY_MAX_TOKENS = 8192;
const SLOT = "review-judge";

/** Whether a model could judge the findings. None is called. */
export function probeReviewModel({ models }: ClassifyNeeds): { available: boolean } {
  try {
    // The resolved model is not used: resolving throws when there is none, and that alone decides
    // the answer. A slot without a modelRef falls back to the automatic choice.
    models.resolveModel(assignmentCallOptions(resolveTaskModel(SLOT)).modelRef ?? AUTOMATIC_MODEL);
    return { available: true };
  } catch {
    return { available: false };
  }
}

/** Has a model judge how many hits of each rule in the last scan are real faults. Nothing is stored. */
export async function classifyFindings(needs: ClassifyNeeds, input: unknown): Promise<LintClassifyResult> {
  const { log } = needs;
  const projectPath = namedProject(input);
  if (typeof projectPath !== "string" || refusePath(needs, projectPath)) return LINT_CLASSIFY_DEGRADED;
  const projection = await readProjection(needs, projectPath);
  if (!projection) {
    log.info({ projectPath }, "lintIpc classify: no full-report on disk → degraded (run a scan first)");
    return LINT_CLASSIFY_DEGRADED;
  }
  // Findings and density issues may name the same rule; the set keeps it once.
  const ruleIds = new Set([...projection.findings, ...projection.densityIssues].map(({ ruleId }) => ruleId));
  if (ruleIds.size === 0) return { verdicts: [], degraded: false };

  const question = { projectPath, prompt: buildClassifyPrompt(projection), ruleIds };
  let outcome = await callLintClassify(needs, question);
  // Only an unreadable reply is asked for again, with a nudge added to the same prompt. A second
  // one falls through to the degraded answer below.
  if (outcome === "unparseable") {
    const prompt = `${question.prompt}\n\n${LINT_CLASSIFY_RETRY_NUDGE}`;
    outcome = await callLintClassify(needs, { ...question, prompt });
  }
  if (typeof outcome === "string") {
    log.warn(
      { projectPath, outcome },
      "lintIpc classify: no usable output (unparseable after retry / call failed / truncated) → degraded",
    );
    return LINT_CLASSIFY_DEGRADED;
  }
  if (outcome.length === 0) {
    log.info({ projectPath }, "lintIpc classify: parsed with zero valid verdicts → honest empty");
    return { verdicts: [], degraded: false };
  }
  // Counts rules, not verdicts, since a reply may judge one rule twice: four distinct rules out of
  // five known make the result partial.
  const judged = new Set(outcome.map(({ ruleId }) => ruleId));
  const partial = judged.size < ruleIds.size;
  log.info(
    { projectPath, verdicts: outcome.length, known: ruleIds.size, partial },
    "lintIpc classify: verdicts parsed",
  );
  return { verdicts: outcome, degraded: false, ...(partial && { partial }) };
}

/** Undefined when no scan has left a report. */
async function readProjection(
  { textThreads }: ManuscriptNeeds,
  projectPath: string,
): Promise<LintProjection | undefined> {
  try {
    return await textThreads.run(projectReportJob, lintFullReportPath(projectPath));
  } catch {
    return undefined;
  }
}

interface Question {
  projectPath: string;
  prompt: string;
  ruleIds: ReadonlySet<string>;
}

/** "terminal" when asking again would not help. */
async function callLintClassify(
  { modelGateway, log }: ClassifyNeeds,
  { projectPath, prompt, ruleIds }: Question,
): Promise<LintVerdict[] | "unparseable" | "terminal"> {
  try {
    const { text, finishReason } = await generateSlotText(modelGateway, {
      slot: SLOT,
      system: LINT_CLASSIFY_SYSTEM_PROMPT,
      user: prompt,
      temperature: 0.2,
      maxTokens: LINT_CLASSIFY_MAX_TOKENS,
    });
    // Checked before parsing, because a reply cut off at the limit may lack verdicts. The retry
    // would run under the same limit, hence "terminal".
    if (finishReason === "length") {
      log.warn(
        { projectPath, finishReason, length: text.length },
        "lintIpc classify: output truncated by token limit → degraded (raise maxTokens or shrink findings)",
      );
      return "terminal";
    }
    // An empty list is not nullish and passes as a valid reply; only undefined becomes
    // "unparseable".
    return parseClassifyVerdicts(text, ruleIds) ?? "unparseable";
  } catch (error) {
    const problem =
      error instanceof ModelResolutionError
        ? "no model resolvable (review-judge slot / auto-pick)"
        : "generateText failed";
    log.warn({ projectPath, err: errorMessage(error) }, `lintIpc classify: ${problem} → degraded`);
    return "terminal";
  }
}

/** Undefined for a reply that holds no list of verdicts. */
export function parseClassifyVerdicts(reply: string, ruleIds: ReadonlySet<string>): LintVerdict[] | undefined {
  // Models often wrap JSON in a Markdown fence, so the fence marks go before the bracketed part is
  // cut out.
  const text = reply.replace(/```json/gi, "").replaceAll("```", "");
  const verdicts = recordOf(parseJson(bracketSpan(text) ?? ""))?.verdicts;
  if (!Array.isArray(verdicts)) return undefined;
  return recordsIn(verdicts).flatMap(({ ruleId, truePositiveRatio, note }) => {
    const ratio = Number(truePositiveRatio);
    // Drops this entry alone and keeps the rest. A rule id that the report doesn't contain is
    // discarded, so the model can't add rules of its own.
    if (!isFilledText(ruleId) || !ruleIds.has(ruleId) || !Number.isFinite(ratio)) return [];
    return {
      ruleId,
      truePositiveRatio: Math.min(1, Math.max(0, ratio)),
      note: typeof note === "string" ? note : "",
    };
  });
}
