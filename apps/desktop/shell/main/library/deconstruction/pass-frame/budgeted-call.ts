import { errorMessage, type GenerationUsage } from "@tessary/shared-contracts";
import type { SlotText } from "../../../models/model-gateway/slot-text";
import { accumulateDeconCost, wouldExceedDeconBudget } from "../jobs/budget";
import { DECON_CHARS_PER_TOKEN } from "../jobs/cost-estimate";
import type { DeconGenerationInput } from "./model-core";
import { type EnteredPass, stopIfCancelled } from "./open-pass";
import { DeconJobGoneError } from "./pass-result";

/** A reply that was cut off is asked for once more, with so many times the room. */
export const DECON_LLM_RETRY_ESCALATE = 2;

export interface DeconQuestion extends DeconGenerationInput {
  maxTokens: number;
  /** Names the call in every note, such as "p1b 第 3 章提取". */
  label: string;
}

/** "budget-capped": the call was not made. "length": the reply was cut off. */
export type CallFailure = { ok: false; kind: "budget-capped" | "error" | "length" | "empty"; note: string };
export type DeconCallResult = { ok: true; text: string } | CallFailure;

export interface Caller {
  pass: EnteredPass;
  unit: string;
  /** Calls that were begun. */
  attempts: number;
  /** Where the unit is among its questions, for the author: "第 12/297 问". */
  place?: string;
}

/** One question within the budget of the job. What it costs is on the job's ledger before anybody reads the reply. */
export async function runDeconLlmCall(caller: Caller, question: DeconQuestion): Promise<DeconCallResult> {
  const { label, maxTokens } = question;
  const first = await attemptDeconCall(caller, question);
  if (first.ok || first.kind !== "length") return first;

  const raised = maxTokens * DECON_LLM_RETRY_ESCALATE;
  const second = await attemptDeconCall(
    caller,
    { ...question, maxTokens: raised },
    {
      over: `${label}输出截断后升帽重试预算超限（重试预估`,
      note: `${label}输出因 token 上限截断，升帽重试 1/1（输出上限 ${maxTokens} → ${raised}）`,
    },
  );
  if (second.ok || second.kind !== "length") return second;
  return { ...second, note: `${label}输出因 token 上限截断（finishReason=length，已升帽重试一次仍截断）` };
}

interface CallNotes {
  /** Begins the note of a call that the budget does not allow. */
  over?: string;
  /** Goes to the pages with the call. */
  note?: string | undefined;
}

/** A single call, of which the pages hear before it is made: it may take minutes. */
export async function attemptDeconCall(
  caller: Caller,
  { label, ...input }: DeconQuestion,
  { over = `${label}预算超限（本次预估`, note = caller.place }: CallNotes = {},
): Promise<DeconCallResult> {
  const { jobId, job, form, ledger, deps } = caller.pass;
  const { system, user, maxTokens } = input;
  const estimate = estimateDeconCallTokens(system, user, maxTokens);
  if (wouldExceedDeconBudget(job.budget, ledger.cost, form.pass, estimate)) {
    const figures = `${estimate} tokens，已累计 ${ledger.cost.totalTokens}）`;
    return { ok: false, kind: "budget-capped", note: `${over} ${figures}——已诚实挂起（不烧 token），调整预算后续跑` };
  }
  if (!deps.generateText) return { ok: false, kind: "error", note: NO_MODEL_CORE };

  caller.attempts += 1;
  deps.notify({ jobId, status: "running", pass: form.pass, unit: caller.unit, ...(note && { note }) });
  let reply: SlotText;
  try {
    reply = await deps.generateText(input);
  } catch (error) {
    stopIfCancelled(deps);
    return { ok: false, kind: "error", note: `${label}调用失败：${errorMessage(error)}` };
  }
  const text = reply.text.trim();
  charge(caller.pass, resolveDeconActualTokens(system, user, text, reply.usage));
  stopIfCancelled(deps);
  // An empty reply that was cut off has thought too long, and needs more room like any other.
  if (reply.finishReason === "length") {
    return { ok: false, kind: "length", note: `${label}输出因 token 上限截断（finishReason=length）` };
  }
  if (text === "") return { ok: false, kind: "empty", note: `${label}返回空回复——已挂起` };
  return { ok: true, text };
}

export const NO_MODEL_CORE = "拆解 LLM 内核未装配（deconLlmCore 未接线）——已挂起，装配后重试";

const tokensOf = (...texts: (string | undefined)[]): number =>
  Math.ceil(texts.reduce((length, text = "") => length + text.length, 0) / DECON_CHARS_PER_TOKEN);

export const estimateDeconCallTokens = (system: string | undefined, user: string, maxTokens: number): number =>
  tokensOf(system, user) + maxTokens;

export const actualDeconCallTokens = (system: string | undefined, user: string, reply: string): number =>
  tokensOf(system, user, reply);

/** What the provider says, or an estimate where it says nothing. */
export function resolveDeconActualTokens(
  system: string | undefined,
  user: string,
  reply: string,
  usage: GenerationUsage | undefined,
): { tokens: number; isEstimated: boolean } {
  const { promptTokens, completionTokens, totalTokens } = usage ?? {};
  const sum = promptTokens === undefined || completionTokens === undefined ? 0 : promptTokens + completionTokens;
  const measured = Math.round(totalTokens ?? sum);
  if (measured > 0) return { tokens: measured, isEstimated: false };
  return { tokens: actualDeconCallTokens(system, user, reply), isEstimated: true };
}

function charge(
  { jobId, form, ledger, deps }: EnteredPass,
  { tokens, isEstimated }: { tokens: number; isEstimated: boolean },
): void {
  ledger.cost = accumulateDeconCost(ledger.cost, form.pass, tokens, 1, isEstimated);
  writeDeconCost(deps, jobId, ledger.cost);
}

/** Touches only the ledger: the author may have paused the job meanwhile. */
export function writeDeconCost(
  { records, now }: Pick<EnteredPass["deps"], "records" | "now">,
  jobId: string,
  cost: EnteredPass["ledger"]["cost"],
): void {
  if (!records.updateDeconJobCost(jobId, cost, now().toISOString())) throw new DeconJobGoneError(jobId);
}
