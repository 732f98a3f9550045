import {
  CAST_DECLARATION_STOP_MARKER,
  STORY_SYNC_SYSTEM_PROMPT,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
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

/** Those that read an accepted text back into the ledgers. */
export const READING_ROLES = [
  ...worldPatchAxisSchema.options.map((axis) => `event-extractor-${axis}`),
  "promise-emergence-agent",
  "arc-emergence-agent",
  "story-sync-agent",
];

/** The example of the reviewer's prompt quotes it. */
export const FAULT = "原来她从一开始就在骗他。";
export const PLAN_PASSES = JSON.stringify({ verdict: "通过", summary: "能写", findings: [] });
export const GUARD_PASSES = JSON.stringify({ verdict: "clean", findings: [], summary: "意思没有变" });
export const ACCEPTED = JSON.stringify({ decision: "accept_as_truth", reason: "改好了" });

export const NO_NEW_SETTINGS = JSON.stringify({ summary: "没有新设定", patches: [] });

export type ChapterRoles = Awaited<ReturnType<typeof playChapterRoles>>;

/**
 * Lets the server answer as every role of a chapter run would, by the shipped prompts. The first chapter has a fault that
 * the second lap repairs.
 */
export async function playChapterRoles(server: ModelServer) {
  const prompts = await Promise.all([...WRITING_ROLES, "adjudicator-agent", ...READING_ROLES].map(promptOf));
  const exampleOf = (role: string) => prompts.find((prompt) => prompt.role === role)?.example ?? "";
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
    /** This role never gets an answer. */
    silentAt: undefined as string | undefined,
  };
  server.answer(({ prompt, body }) => {
    const { role, example = "" } =
      prompts.find(({ system, ending }) => prompt.startsWith(system) && prompt.includes(ending)) ?? {};
    if (!role) return "好的";
    roles.asked.push(role);
    if (roles.downFrom && roles.asked.includes(roles.downFrom)) return { status: 401, message: "no such account" };
    if (roles.silentAt === role) return { connection: "silent" };
    const task = String(body.messages?.at(-1)?.content);
    if (role === "retrieval-agent") return RESEARCH_PASSES;
    const research = RESEARCH.find(({ endsWith }) => task.includes(endsWith));
    return research?.reply ?? roles.replies[role]?.shift() ?? atStoryTime(example, task);
  });
  return roles;
}

/** Some roles share their instructions, and differ in how their task ends. */
async function promptOf(role: string) {
  if (role === "story-sync-agent") {
    return { role, system: STORY_SYNC_SYSTEM_PROMPT, ending: "", example: NO_NEW_SETTINGS };
  }
  const { system, userTemplate } = await loadAgentPrompt(role);
  const ending = role.startsWith("event-extractor")
    ? userTemplate.trim().slice(userTemplate.lastIndexOf("}}") + 2)
    : "";
  return { role, system: system.trim(), ending, example: exampleIn(system) || exampleIn(userTemplate) };
}

/** Those who read a text date it by its scenes, as their prompt asks them to. */
function atStoryTime(example: string, task: string): string {
  const [scenes = ""] = task.split("【本章正文】");
  const times = [...scenes.matchAll(/"storyTime":(\d+)/g)].map(([, time]) => Number(time));
  return example.replace(/^\{"storyTime":\d+/, `{"storyTime":${Math.max(0, ...times)}`);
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
