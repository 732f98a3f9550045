import {
  type CastDeclaration,
  castDeclarationSchema,
  errorMessage,
  type ResearchBrief,
  researchBriefSchema,
  type SessionMessage,
} from "@tessary/shared-contracts";
import { extractJson } from "../../model-calls/extract-json";
import { type AgentLoop, ToolLoopFuseError } from "../agent-loop/run-agent-loop";

export const PHASE_PARSE_MAX_ATTEMPTS = 2;

export interface PhaseSetting<Value> {
  /** Gets the rounds that are left. */
  buildLoop: (maxRounds: number) => AgentLoop;
  firstPrompt: string;
  retryPrompt: (error: string) => string;
  priorMessages?: readonly SessionMessage[];
  /** Model replies, those of the second attempt included. */
  budget: number;
  /** Throws when the reply is not what was asked for. */
  parse: (content: string) => Value;
}

export type PhaseResult<Value> = {
  /** The prior messages and everything that the phase added. */
  messages: SessionMessage[];
  /** Model replies used. */
  rounds: number;
} & ({ ok: true; value: Value } | { ok: false; kind: "consecutive_errors" | "parse_failed"; lastError?: string });

/** An agent works until it hands in something usable. After a bad reply it goes on in the same conversation, once. */
export async function runPhaseWithParse<Value>(setting: PhaseSetting<Value>): Promise<PhaseResult<Value>> {
  const { buildLoop, firstPrompt, retryPrompt, priorMessages = [], budget, parse } = setting;
  const messages = [...priorMessages];
  let rounds = 0;
  let lastError = "";
  for (let attempt = 1; attempt <= PHASE_PARSE_MAX_ATTEMPTS; attempt++) {
    if (budget - rounds < 1) throw new ToolLoopFuseError(budget);
    const userPrompt = attempt === 1 ? firstPrompt : retryPrompt(lastError);
    const reply = await buildLoop(budget - rounds)({ userPrompt, priorMessages: [...messages] });
    rounds += reply.rounds;
    messages.push(...reply.messages);
    if (reply.status === "consecutive_errors") return { ok: false, kind: "consecutive_errors", messages, rounds };
    try {
      return { ok: true, value: parse(reply.content), messages, rounds };
    } catch (error) {
      lastError = errorMessage(error);
    }
  }
  return { ok: false, kind: "parse_failed", messages, rounds, lastError };
}

export function tryParseBrief(content: string): ResearchBrief {
  return researchBriefSchema.parse(JSON.parse(extractJson(content)));
}

export function tryParseCastDeclaration(content: string): CastDeclaration {
  return castDeclarationSchema.parse(JSON.parse(extractJson(content)));
}
