/*
 * Turns a batch of merge patches from a chapter into changes of the project's plan. A request is
 * checked, gated and then projected onto the current document, which gives one complete new value
 * per field. With autoApply those values are written under the project lock; otherwise they are
 * returned as patches for the author and nothing is stored. Reasons for proposals left out are
 * gathered along the way and end up in both the text and the metadata of the reply.
 */
import {
  type CreativeFieldKey,
  errorMessage,
  givenFields,
  isFilledText,
  type ProjectDocument,
  STORY_SYNC_REVIEW_CAP,
  type StorySyncApplyRequest,
  storySyncApplyRequestSchema,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolCall, ToolReply } from "../../workspace/tool-calls/tool-handler";
import type { FieldEdits } from "../field-sync/field-edits";
import { fieldPatch } from "../field-updates/projected-field";
import {
  type FieldProposal,
  gateStorySyncPatches,
  projectStorySyncPatches,
  type SkippedProposal,
} from "./project-patches";

export interface StorySyncToolsNeeds {
  projectDocuments: Pick<ProjectDocuments, "loadProject" | "readAhead">;
  fieldEdits: Pick<FieldEdits, "onFieldEdited">;
  log: Logger;
}

export const STORY_SYNC_TOOL = "story_sync_apply";

/** Carries what a chapter has changed into the plan, at once or as proposals to the author. Takes the project's lock. */
export function storySyncApplyHandler(needs: StorySyncToolsNeeds, call: ToolCall): Promise<ToolReply> {
  // A request that does not fit the schema never reaches apply; its first issue alone is reported,
  // with its path or "?" when the issue has none.
  return checkedHandler(
    storySyncApplyRequestSchema,
    (request, { projectDir }) => apply(needs, projectDir, request),
    ({ issues: [issue] }) =>
      answer(
        `设定同步已中止：请求格式无效（${issue?.path.join(".") || "?"}：${issue?.message ?? "未知"}）。请提供 runId + 非空 patches 数组（仅 merge 的 FieldPatchEntry[]）+ 可选 autoApply / chapterNote。`,
      ),
  )(call);
}

/**
 * Replies that carry a result for the author pass a title with the run id; the others fall back to
 * the bare tool name.
 */
const answer = (output: string, metadata?: Record<string, unknown>, title = STORY_SYNC_TOOL): ToolReply =>
  givenFields({ title, output, metadata });

async function apply(
  needs: StorySyncToolsNeeds,
  projectDir: string,
  request: StorySyncApplyRequest,
): Promise<ToolReply> {
  const { projectDocuments, log } = needs;
  // The gate needs no document, so a batch with nothing usable ends before any read or lock.
  const { kept, skipped } = gateStorySyncPatches(request.patches);
  if (kept.length === 0) return nothingDone("设定同步已跳过：没有可采纳的补丁。", skipped);
  if (!request.autoApply) {
    // propose is synchronous, so whatever has to be awaited comes before it.
    await projectDocuments.readAhead(projectDir);
    return propose(needs, projectDir, request, kept, skipped);
  }
  try {
    // The lock spans loading, projecting and writing, so the versions that are compared belong to
    // the same document that the writes build on.
    return await withProjectLock(projectDir, () => write(needs, projectDir, request, kept, skipped));
  } catch (error) {
    // Gets here when taking the lock or loading fails; a write refused for a single field is
    // caught inside write.
    const err = errorMessage(error);
    log.warn({ err, projectDir }, "[story_sync] autoApply landing failed");
    return answer(`设定同步自动生效失败：${err}。未做任何改动。`, { ok: false, applied: false, skipped });
  }
}

function propose(
  { projectDocuments, log }: StorySyncToolsNeeds,
  projectDir: string,
  { runId, chapterNote }: StorySyncApplyRequest,
  proposals: readonly FieldProposal[],
  gated: readonly SkippedProposal[],
): ToolReply {
  // Stays null both when loading throws and when it finds nothing, so the two share one answer.
  let document: ProjectDocument | null = null;
  try {
    document = projectDocuments.loadProject(projectDir);
  } catch (error) {
    log.warn({ err: errorMessage(error), projectDir }, "[story_sync] loadProject threw");
  }
  if (!document) {
    return answer(
      "设定同步已中止：项目设定文件无法读取（可能损坏或缺失）。为安全起见未做任何改动，请检查项目文件后再试。",
    );
  }
  const { values, skipped: unprojected } = projectStorySyncPatches(document, proposals);
  const skipped = [...gated, ...unprojected];
  if (values.size === 0) return nothingDone("设定同步已跳过：所有补丁在投影阶段被丢弃。", skipped);

  // Each projected value is compared with the stored document. A field whose proposals bring
  // nothing new has an empty data list and is dropped, so the author is not asked to confirm a
  // change that changes nothing.
  const patches = [...values]
    .map(([field, value]) => givenFields({ ...fieldPatch(document, field, value), note: chapterNote }))
    .filter(({ data }) => data.length > 0);
  if (patches.length === 0) return nothingDone("设定同步已跳过：设定里已经都有了。", skipped);
  const fields = patches.map(({ field }) => field);
  return answer(
    `设定反哺更新已备好（${fields.length} 个字段：${fields.join(", ")}）。请在补丁面板审阅——确认后写入项目设定。${describeSkipped(skipped)}`,
    { ok: true, applied: false, patches, skipped, summary: summaryOf(fields, chapterNote) },
    `${STORY_SYNC_TOOL}: ${runId}`,
  );
}

/** The caller holds the project's lock. */
function write(
  { projectDocuments, fieldEdits, log }: StorySyncToolsNeeds,
  projectDir: string,
  { runId, chapterNote }: StorySyncApplyRequest,
  proposals: readonly FieldProposal[],
  gated: readonly SkippedProposal[],
): ToolReply {
  // Not guarded here: an error passes to the catch in apply.
  const document = projectDocuments.loadProject(projectDir);
  if (!document) {
    return answer("设定同步已中止：项目设定文件无法读取（可能损坏或缺失）；为安全起见未做任何改动。");
  }
  const beyondCap = `超出单次自动落地上限 ${STORY_SYNC_REVIEW_CAP} 条——本条未自动落盘（超限批次走缺省人审通道全量呈现）`;
  // The cap counts proposals, not fields, and applies before projection. With ten proposals the
  // last two are skipped, even if some of the first eight turn out to be unusable.
  const { values, skipped: unprojected } = projectStorySyncPatches(document, proposals.slice(0, STORY_SYNC_REVIEW_CAP));
  const skipped = [
    ...gated,
    ...proposals.slice(STORY_SYNC_REVIEW_CAP).map(({ field }) => ({ field, reason: beyondCap })),
    ...unprojected,
  ];
  const appliedFields: CreativeFieldKey[] = [];
  for (const [field, value] of values) {
    // A write would put what builds on the field in doubt, and outdate other proposals for it.
    if (fieldPatch(document, field, value).data.length === 0) continue;
    // Caught field by field, so that a locked field does not keep the others from being written.
    // Fields written earlier stay written.
    try {
      // An empty note falls back to the default as well, which ?? would not do.
      const reason = chapterNote || "正文写定后同步设定";
      // value is the whole merged field, not the fragment that the model sent.
      fieldEdits.onFieldEdited(projectDir, field, value, { source: "agent", reason });
      appliedFields.push(field);
    } catch (error) {
      const err = errorMessage(error);
      log.warn({ err, field, projectDir }, "[story_sync] autoApply landing failed for field");
      skipped.push({ field, reason: err });
    }
  }
  if (appliedFields.length === 0) return nothingDone("设定同步未落盘：没有字段写入。", skipped);
  return answer(
    `设定反哺已生效（${appliedFields.length} 个字段：${appliedFields.join(", ")}，已写入项目设定）。${describeSkipped(skipped)}`,
    {
      ok: true,
      applied: true,
      appliedFields,
      patchCount: appliedFields.length,
      skipped,
      summary: summaryOf(appliedFields, chapterNote),
    },
    `${STORY_SYNC_TOOL}: ${runId}`,
  );
}

/**
 * ok stays true because leaving everything out is a regular outcome; applied tells that nothing
 * was stored.
 */
function nothingDone(text: string, skipped: readonly SkippedProposal[]): ToolReply {
  return answer(`${text}${describeSkipped(skipped)}`, { ok: true, applied: false, patches: [], skipped });
}

/**
 * The leading space lets the result be appended to a finished sentence; with nothing skipped it
 * adds nothing.
 */
function describeSkipped(skipped: readonly SkippedProposal[]): string {
  if (skipped.length === 0) return "";
  return ` 已跳过：${skipped.map(({ field, reason }) => `${field}（${reason}）`).join("；")}。`;
}

function summaryOf(fields: readonly CreativeFieldKey[], chapterNote: string | undefined): string {
  return `story-sync 反哺 · ${fields.join(", ")}${isFilledText(chapterNote) ? ` · ${chapterNote}` : ""}`;
}
