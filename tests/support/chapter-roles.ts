import { CAST_DECLARATION_STOP_MARKER } from "@tessary/shared-contracts";
import {
  buildPhase1Prompt,
  castDeclarationPrompt,
  PHASE1_STOP_MARKER,
} from "../../packages/desktop-agent/src/chapter-chain/writer/phase-prompts";
import { loadAgentPrompt } from "../../packages/desktop-agent/src/model-calls/agent-prompts";
import type { ModelServer } from "./model-server";

/** Those that a chapter needs before its text is accepted. */
export const WRITING_ROLES = [
  "brief-reviewer-agent",
  "draft-writer-agent",
  "retrieval-agent",
  "multi-review-agent",
  "completeness-verify-agent",
  "route-agent",
  "revision-optimizer-agent",
  "revision-guard-agent",
];

/** The example of the reviewer's prompt quotes it. */
export const FAULT = "原来她从一开始就在骗他。";
export const PLAN_PASSES = JSON.stringify({ verdict: "通过", summary: "能写", findings: [] });
export const GUARD_PASSES = JSON.stringify({ verdict: "clean", findings: [], summary: "意思没有变" });
export const ACCEPTED = JSON.stringify({ decision: "accept_as_truth", reason: "改好了" });

export type ChapterRoles = Awaited<ReturnType<typeof playChapterRoles>>;

/**
 * Lets the server answer as every role of a chapter run would, by the shipped prompts. The first chapter has a fault that
 * the second lap repairs.
 */
export async function playChapterRoles(server: ModelServer) {
  const prompts = await Promise.all(
    [...WRITING_ROLES, "adjudicator-agent"].map(async (role) => ({ role, ...(await loadAgentPrompt(role)) })),
  );
  const exampleOf = (role: string) => exampleIn(prompts.find((prompt) => prompt.role === role)?.system ?? "");
  const roles = {
    exampleOf,
    /** What each role says, in turn. Then it repeats the example of its own prompt, which so proves to be a good reply. */
    replies: {
      "draft-writer-agent": [
        JSON.stringify({ title: "靠岸", text: `灯灭了。\n\n${FAULT}\n\n船靠了岸。` }),
        JSON.stringify({ title: "", text: "", passageText: "他把信纸折了起来。" }),
      ],
    } as Record<string, string[]>,
    /** The roles in the order in which they were asked. */
    asked: [] as string[],
    /** The provider refuses every request from this role's first on. */
    downFrom: undefined as string | undefined,
  };
  server.answer(({ prompt, body }) => {
    const { role, system } = prompts.find(({ system }) => prompt.startsWith(system.trim())) ?? {};
    if (!role || !system) return "好的";
    roles.asked.push(role);
    if (roles.downFrom && roles.asked.includes(roles.downFrom)) return { status: 401, message: "no such account" };
    const task = String(body.messages?.at(-1)?.content);
    if (role === "retrieval-agent") return RESEARCH_PASSES;
    const research = RESEARCH.find(({ endsWith }) => task.includes(endsWith));
    return research?.reply ?? roles.replies[role]?.shift() ?? exampleIn(system);
  });
  return roles;
}

const exampleIn = (text: string): string => text.match(/^\{".*\}$/m)?.[0] ?? "";

/** What the writer says around its text, and what the one who checks its research answers. */
const RESEARCH = [
  { endsWith: PHASE1_STOP_MARKER, reply: exampleIn(buildPhase1Prompt()) },
  { endsWith: CAST_DECLARATION_STOP_MARKER, reply: exampleIn(castDeclarationPrompt()) },
];

const RESEARCH_PASSES = JSON.stringify({
  checklist: { entities_checked: true, sources_grounded: true, gaps_cleared: true, contradictions_zero: true },
  pass: true,
  gaps: [],
  suggestions: [],
  archive_issues: [],
});
