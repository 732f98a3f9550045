/*
 * Finds which scenes a stale field may have upset and has an agent judge them. The tool turns the
 * project into a `DiagnosisInput`, narrows it to candidates, and stops early when nothing is stale
 * or no candidate remains. If the world state is missing it tries a backfill and looks for
 * candidates again, since the first search could not see the new data. Only the scenes that fit go
 * to the agent, while the full candidate list goes into the report. A failed backfill or an
 * unusable answer degrades the result and does not end the run.
 */
import {
  type CreativeFieldKey,
  chaptersByEpisode,
  creativeFieldKeys,
  episodeOutlinesSchema,
  errorMessage,
  formatImpactTypeVocab,
  listOf,
  novelSchema,
  parseRippleImpacts,
  type RippleImpactReport,
  recordOf,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { askAgent } from "../child-agents/ask-agent";
import type { ToolContext, ToolResult } from "../contracts/tool";
import type { StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";
import { defineTool } from "../tools/define-tool";
import { readProjectFor, readSceneGraphFor } from "../tools/read-project";
import { type CandidateReport, type DiagnosisInput, findCandidates, fittingScenes } from "./candidates";
import { completeReport, reportLines } from "./diagnosis-report";
import { describeStaleFields } from "./stale-fields";

const title = "diagnose_impacts";

/** Says what a change has upset elsewhere. It repairs nothing and writes nothing into the plan. */
export const diagnoseImpactsTool = defineTool({
  id: title,
  class: "read",
  description: `诊断作者改动的真实下游影响（涟漪诊断）。作者改过设定、大纲这类资料，想知道后面哪些场要跟着动，或状态里提到 stale 字段时用它。不用传参数：它自己读 stale 字段，用代码缩小候选场，再由模型对照每场此刻的世界状态和场结构，判断是不是真受影响、属于哪一类。不读正文。
返回 findings：severity、impactType、targets、suggestion。找到了不是替你修了：把结果讲给作者，由作者决定怎么往下改。
没有 world state 的场判断不了，会标 degraded；旧章没补提取时，它会先试着补。`,
  parameters: z.object({}),
  async execute(_parameters, context: ToolContext): Promise<ToolResult> {
    const { projectPath } = context;
    const project = await readProjectFor(title, projectPath);
    if (!project) return { title, output: `无法读取 project.yaml（${projectPath} 缺失或不可读），无法诊断。` };
    const input = diagnosisInput(projectPath, project);
    const { staleFields } = input;
    // The early exits count as success, not as degraded: there was nothing to judge.
    const nothing = { ok: true, findings: [], degraded: false, staleFields };
    if (staleFields.length === 0) {
      return { title, output: "当前无 stale 字段（所有创作字段均为最新），无需涟漪诊断。", metadata: nothing };
    }
    const first = await findCandidates(input);
    // Lines alone are enough to go on, even when no scene was found.
    if (first.scenes.length === 0 && first.lines.length === 0) {
      const why = first.narrowed
        ? "（仅设定类 stale 但 scene.assetRefs 未填——填 assetRefs 后可缩小诊断）"
        : "（scene_graph 为空）";
      const output = `stale 字段（${staleFields.join(", ")}）无可缩小的候选场${why}。`;
      return { title, output, metadata: nothing };
    }
    // The order matters: the backfill is started only when the first search found it necessary,
    // and it counts only if it was complete.
    const isBackfilled = first.backfillNeeded && (await backfill(context));
    const candidates = isBackfilled ? await findCandidates(input) : first;
    const told = fittingScenes(candidates.scenes);
    // Only scenes are cut to fit; the lines go to the agent in full.
    const reply = await askDiagnosis(context, staleFields, { ...candidates, scenes: told });
    // With 9000 candidates of which 3 fit, unseenCount is 8997.
    const diagnosis = { candidates, reply, unseenCount: candidates.scenes.length - told.length };
    const report = completeReport(diagnosis);
    return {
      title,
      output: reportLines(staleFields, diagnosis, report, isBackfilled).join("\n"),
      metadata: { ok: true, ...report, staleFields },
    };
  },
});

function diagnosisInput(projectPath: string, project: StoredProject): DiagnosisInput {
  const metadata = recordOf(project.field_metadata);
  // Stale fields come out in the order of `creativeFieldKeys`, not that of the document, and only
  // a literal `true` counts. An outline list or novel that its schema rejects is passed on as
  // undefined, so a malformed plan does not stop the diagnosis.
  return {
    projectPath,
    staleFields: creativeFieldKeys.filter((key) => recordOf(metadata?.[key])?.stale === true),
    sceneGraph: readSceneGraphFor(title, projectPath, project),
    assetCards: project.asset_cards,
    writtenEpisodes: new Set(
      chaptersByEpisode({
        episode_outlines: episodeOutlinesSchema.safeParse(project.episode_outlines).data,
        novel: novelSchema.safeParse(project.novel).data,
      }).keys(),
    ),
    hasChapters: listOf(recordOf(project.novel)?.chapters).length > 0,
  };
}

/** Reads the chapters into the world state. True only when all of them were read. */
async function backfill({ skillExecutor, sessionId, abort }: ToolContext): Promise<boolean> {
  if (!skillExecutor) return false;
  logger.info({ sessionId }, "diagnose_impacts: no world state yet → backfill starts");
  try {
    const { ok, degraded, reason, episodesWritten, totalPatches } = await skillExecutor.runBackfill(sessionId, {
      abort,
    });
    const entry = { sessionId, episodesWritten, totalPatches };
    // A given reason counts as incomplete even beside `ok`. True here makes the report claim
    // complete data, so partial success must not pass.
    if (ok && !degraded && !reason) {
      logger.info(entry, "diagnose_impacts: backfill done");
      return true;
    }
    logger.warn(
      { ...entry, ok, degraded, reason },
      "diagnose_impacts: backfill incomplete → diagnosis goes on without",
    );
  } catch (error) {
    logger.warn(
      { sessionId, err: errorMessage(error) },
      "diagnose_impacts: backfill failed → diagnosis goes on without",
    );
  }
  // Reached after an incomplete backfill and after one that threw; both keep the first candidates.
  return false;
}

/**
 * Undefined stands for every way of having no usable answer: nobody to ask, a failed call, or text
 * that does not parse. The caller treats them alike, and only the log tells them apart.
 */
async function askDiagnosis(
  context: ToolContext,
  staleFields: readonly CreativeFieldKey[],
  { scenes, lines }: Pick<CandidateReport, "scenes" | "lines">,
): Promise<RippleImpactReport | undefined> {
  const warning = "diagnose_impacts: diagnosis agent failed → degraded fallback";
  const { content, unavailable } = await askAgent(context, "ripple-diagnosis-agent", {
    variables: {
      staleFields: staleFields.join(", "),
      changeDiff: describeStaleFields(staleFields),
      candidateScenes: JSON.stringify({ scenes, lines }),
      impactTypeVocab: formatImpactTypeVocab(),
    },
    allowedTools: ["query_world_state"],
    warning,
  });
  const report = content === undefined ? undefined : parseRippleImpacts(content);
  const { sessionId } = context;
  // A call that gave no content although an agent was available is not logged here; its `warning`
  // was handed to `askAgent`.
  if (unavailable) logger.warn({ sessionId }, "diagnose_impacts: no agent can be asked here → degraded fallback");
  else if (content !== undefined && !report)
    logger.warn({ sessionId }, "diagnose_impacts: unreadable answer → degraded fallback");
  return report;
}
