import { attemptDeconCall, type CallFailure, DECON_LLM_RETRY_ESCALATE, type DeconQuestion } from "./budgeted-call";
import type { DeconUnit } from "./run-unit";

export type AnswerFailure = CallFailure["kind"] | "rejected";
export type Answer<Reply> = { ok: true; reply: Reply } | { ok: false; kind: AnswerFailure; note: string };

export interface RepeatedQuestion<Reply> extends DeconQuestion {
  /** Undefined for a reply that breaks the rules. */
  parse(text: string): Reply | undefined;
  /** Ends the second prompt. */
  correction: string;
  /** The note of a question whose second reply is rejected too. */
  rejected: string;
  /** Logged when the first one is. */
  warning: string;
  /**
   * What is worth a second try. With "anything" the second reply gets twice the room, and no call is repeated for want of
   * it; otherwise each of the two calls is an ordinary one.
   */
  repeats: "anything" | readonly ("rejected" | "empty")[];
}

/**
 * A question whose reply is taken as a whole or not at all. A good one is paid for once: it is kept until the unit is
 * stored.
 */
export async function askTwice<Reply>(unit: DeconUnit, question: RepeatedQuestion<Reply>): Promise<Answer<Reply>> {
  const { parse, correction, rejected, warning, repeats, ...plain } = question;
  const kept = unit.replies.get(plain.user) as Reply | undefined;
  if (kept !== undefined) return { ok: true, reply: kept };
  const { jobId, form, deps } = unit.pass;
  const ask = async (asked: DeconQuestion): Promise<Answer<Reply>> => {
    const result =
      repeats === "anything"
        ? await attemptDeconCall(unit.caller, asked, { over: `${form.pass} ${asked.label}预算超限（本次预估` })
        : await unit.call(asked);
    if (!result.ok) return result;
    const reply = parse(result.text);
    if (reply === undefined) return { ok: false, kind: "rejected", note: rejected };
    unit.replies.keep(plain.user, reply);
    return { ok: true, reply };
  };

  const first = await ask(plain);
  if (first.ok || !isRepeated(first.kind, repeats)) return first;
  if (first.kind === "rejected") deps.log.warn({ jobId }, warning);
  const maxTokens = plain.maxTokens * (repeats === "anything" ? DECON_LLM_RETRY_ESCALATE : 1);
  return ask({ ...plain, maxTokens, user: `${plain.user}\n\n${correction}` });
}

function isRepeated(kind: AnswerFailure, repeats: RepeatedQuestion<unknown>["repeats"]): boolean {
  if (repeats === "anything") return kind !== "budget-capped";
  return repeats.some((repeated) => repeated === kind);
}
