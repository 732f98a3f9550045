/*
 * Lists the fields of a project that are marked stale and clears such marks on request. Both tools
 * load the document through one function that returns either the document or a finished refusal,
 * which they pass straight on. Clearing reads and saves under the project's lock, leaves locked
 * fields alone and tells the window after a successful save. Every reply about a dismissal that
 * went through also states which fields are still stale.
 */
import {
  type CreativeFieldKey,
  creativeFieldKeySchema,
  creativeFieldKeys,
  errorMessage,
  listOf,
  type ProjectDocument,
  recordOf,
} from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import { describeField } from "../../workspace/project-document/describe-fields";
import { PROJECT_FILE } from "../../workspace/project-document/document-store";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";

// A field is stale when one that it builds on has been written since. Agents look at such fields and, where a field still
// fits, take the mark away.

export interface StaleFieldNeeds {
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject" | "saveProject">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
}

const LISTING = "list_stale_fields";
const DISMISSAL = "dismiss_stale_fields";

/**
 * Locked fields are listed as well, although a dismissal will skip them. An unreadable project
 * yields a refusal with an empty staleFields, so the member is present either way.
 */
export const listStaleFieldsHandler =
  (needs: StaleFieldNeeds): ToolHandler =>
  async ({ projectDir }) => {
    await needs.projectDocuments.readAhead(projectDir);
    const document = load(needs, projectDir, {
      toolId: LISTING,
      outcome: "暂无 stale 字段候选",
      details: { staleFields: [] },
    });
    // load returns a document or a reply, and the two are told apart by output, a member of
    // replies. The same test is used for a dismissal.
    if ("output" in document) return document;
    const staleFields = staleFieldsOf(document);
    const output =
      staleFields.length > 0
        ? `stale 字段候选（${staleFields.length}）：${staleFields.join(", ")}`
        : "当前无 stale 字段（所有创作字段均为最新）。";
    return { title: LISTING, output, metadata: { ok: true, staleFields } };
  };

/**
 * Put into refusals so that callers find both lists even when nothing was attempted.
 */
const NOTHING_DISMISSED = { dismissed: [], skipped: [] };

export const dismissStaleFieldsHandler =
  (needs: StaleFieldNeeds): ToolHandler =>
  ({ params, projectDir }) => {
    const given = listOf(recordOf(params)?.fields);
    // Invalid entries fall away without failing the call: ["scene_graph", "outline", "大纲"] leaves
    // the first two. The call is refused if nothing remains.
    const requested = given.flatMap((field) => creativeFieldKeySchema.safeParse(field).data ?? []);
    // Loading and saving have to happen under one lock, or a change written between them would be
    // overwritten by the older document. Arguments that are refused never take the lock.
    if (requested.length > 0) return withProjectLock(projectDir, () => dismiss(needs, projectDir, requested));
    const fault =
      given.length === 0
        ? "入参 fields 须为非空 CreativeFieldKey[] 数组。"
        : "入参 fields 无合法 CreativeFieldKey（全部畸形）。";
    return refusal(DISMISSAL, fault, "invalid_fields_param", NOTHING_DISMISSED);
  };

/**
 * Runs without a pause from load to save, and expects the caller to hold the project's lock. The
 * sets are worked out first, and the file is touched only if at least one mark can go.
 */
function dismiss(needs: StaleFieldNeeds, projectDir: string, requested: readonly CreativeFieldKey[]): ToolReply {
  const document = load(needs, projectDir, {
    toolId: DISMISSAL,
    outcome: "dismiss 失败",
    details: NOTHING_DISMISSED,
  });
  if ("output" in document) return document;

  const isLocked = (field: CreativeFieldKey) => document.field_metadata?.[field]?.locked === true;
  const skipped = requested.filter(isLocked);
  const stale = staleFieldsOf(document);
  // Three conditions meet here: stale, requested and not locked. Starting from the stale list
  // gives its order and names a field once, however often it was requested.
  const dismissed = stale.filter((field) => requested.includes(field) && !isLocked(field));
  const remainingStale = stale.filter((field) => !dismissed.includes(field));
  const remaining =
    remainingStale.length > 0
      ? `剩余 stale 字段（${remainingStale.length}）：${remainingStale.join(", ")}。`
      : "现在所有字段均为最新（无 stale）。";
  const answer = (...lines: string[]): ToolReply => ({
    title: DISMISSAL,
    output: [...lines, remaining].join("\n"),
    metadata: { ok: true, dismissed, skipped, remainingStale },
  });
  // Nothing would change, so nothing is saved and no message is sent. Locked fields are given as
  // the reason before the fields that simply were not stale.
  if (dismissed.length === 0) {
    return answer(
      skipped.length > 0
        ? `入参字段全被作者锁定，未 dismiss（需作者先解锁）：${skipped.join(", ")}。`
        : "入参字段均非 stale（无需 dismiss，幂等无效果）。",
    );
  }

  try {
    needs.projectDocuments.saveProject(projectDir, withoutMarks(document, dismissed));
  } catch (error) {
    const output = `落盘失败（saveProject 抛错：${errorMessage(error)}），dismiss 未生效。`;
    // remainingStale was worked out as if the save had succeeded, so the refusal reports the full
    // stale list and an empty dismissed instead.
    return refusal(DISMISSAL, output, "save_failed", { dismissed: [], skipped, remainingStale: stale });
  }
  // Comes after the save, so that a window which reads the file again finds the marks gone.
  needs.toolEvents.notifyUI({ type: "file:changed", projectPath: projectDir, path: PROJECT_FILE });
  const done = `已清除 ${dismissed.length} 个字段的 stale 标记：${dismissed.join(", ")}。`;
  if (skipped.length === 0) return answer(done);
  return answer(done, `⚠️ ${skipped.length} 个字段被作者锁定，未清除 stale（需作者先解锁）：${skipped.join(", ")}。`);
}

/** The document, or the reply when there is none; `outcome` says what that means for the tool. */
function load(
  { projectDocuments, log }: StaleFieldNeeds,
  projectDir: string,
  { toolId, outcome, details }: { toolId: string; outcome: string; details: object },
): ProjectDocument | ToolReply {
  // Two failures are kept apart: a load that throws is logged and gives project_load_failed, while
  // a load that returns nothing gives project_missing.
  try {
    const document = projectDocuments.loadProject(projectDir);
    if (document) return document;
  } catch (err) {
    log.warn({ err, projectDir }, `${toolId}: project document cannot be loaded`);
    return refusal(toolId, `无法读取项目设定文件，${outcome}。`, "project_load_failed", details);
  }
  return refusal(toolId, `项目尚未初始化或项目设定文件损坏，${outcome}。`, "project_missing", details);
}

/**
 * The order is that of creativeFieldKeys, not of the metadata. A field without metadata is not
 * stale.
 */
const staleFieldsOf = ({ field_metadata }: ProjectDocument): CreativeFieldKey[] =>
  creativeFieldKeys.filter((field) => field_metadata?.[field]?.stale);

/** All else that is known about the fields stays as it is, their versions included. */
function withoutMarks(document: ProjectDocument, fields: readonly CreativeFieldKey[]): ProjectDocument {
  // Each step works on the result of the one before, so several marks can be cleared in one pass.
  // A field without metadata is passed over.
  return fields.reduce((cleared, field) => {
    const metadata = cleared.field_metadata?.[field];
    return metadata ? describeField(cleared, field, { ...metadata, stale: false }) : cleared;
  }, document);
}
