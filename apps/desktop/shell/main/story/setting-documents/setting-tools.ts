import {
  applySettingMdActions,
  errorMessage,
  type SettingMdAction,
  settingMdUpdateRequestSchema,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import { slugifyDocument } from "../../ground/document-slug";
import { pathInProject } from "../../ground/path-safety/project-paths";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { checkedHandler, type ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import {
  applyAndPersistSettingMd,
  describeApplyFailure,
  isSettingFile,
  readSettingMdFile,
  type SettingSaveNeeds,
  shownId,
} from "./save-setting";
import { findSettingFile, pickConflictFreeSettingSlug, type SettingSlugNeeds } from "./setting-slug";

const toolId = "setting_md_update";

const refused = (reason: string): ToolReply => refusal(toolId, `设定文档更新被拒：${reason}`, "refused");

/** The tools on setting documents. */
export function createSettingTools(needs: SettingSaveNeeds): ToolHandlers {
  const update = checkedHandler(
    settingMdUpdateRequestSchema,
    async ({ settingId: given, actions, autoApply }, { projectDir }): Promise<ToolReply> => {
      const settingId = given ?? (await newSettingId(needs, projectDir, actions));
      if (settingId === undefined) return refused(NAMES_NO_DOCUMENT);
      const filePath = await findSettingFile(needs, projectDir, settingId);
      if (!filePath) return refused(`settingId "${shownId(settingId)}" ${UNSAFE_ID}`);
      const edit = { projectDir, settingId, actions };
      if (!isSettingFile(projectDir, filePath)) {
        needs.log.warn({ filePath }, "[setting_md] resolved path escaped settings root — refusing");
        return refused(`目标路径越出了设定文档目录（${filePath}）。`);
      }
      return autoApply ? save(needs, edit) : propose(needs, edit, filePath);
    },
    refuseRequest,
  );
  return new Map([[toolId, update]]);
}

interface SettingEdit {
  projectDir: string;
  settingId: string;
  actions: readonly SettingMdAction[];
}

function refuseRequest({ issues: [issue] }: z.ZodError): ToolReply {
  const fault = `${issue?.path.join(".") || "?"}：${issue?.message ?? "未知"}`;
  return refused(
    `请求格式无效（${fault}）。请提供 settingId（区间编辑 / update_meta 必填；create_file 会从标题派生）+ 非空 actions 数组（操作：create_file / replace_span / insert_after / remove_span / update_meta）。`,
  );
}

const UNSAFE_ID =
  '不是安全的标识符（路径分隔符 / ".." / 控制字符 / 前导点 / Windows 保留名会被拒绝）。请使用简单标识符，如 "magic-system"（字母 / 数字 / 中文 / "-" / "_"）。';
const NAMES_NO_DOCUMENT =
  '区间编辑和 update_meta 必须提供 settingId（只有 create_file 可以从标题派生）。请传入目标文档 id，如 "magic-system"。';

async function newSettingId(
  needs: SettingSlugNeeds,
  projectDir: string,
  actions: readonly SettingMdAction[],
): Promise<string | undefined> {
  const creation = actions.find((action) => action.op === "create_file");
  return creation && pickConflictFreeSettingSlug(needs, projectDir, slugifyDocument(creation.title));
}

async function save(needs: SettingSaveNeeds, { projectDir, settingId, actions }: SettingEdit): Promise<ToolReply> {
  try {
    const saved = await withProjectLock(projectDir, () =>
      applyAndPersistSettingMd(needs, projectDir, settingId, actions),
    );
    if (!saved.ok) return refused(`${saved.reason}。未做任何改动。`);
    const { filePath, appliedCount, indexed } = saved;
    const done = summarizeActions(actions);
    const search = indexed
      ? "已同步更新检索，现在可检索到该文档。"
      : "已保存但尚未同步检索（项目未注册或索引重建失败）——设定文档监视器或手动重建会补上，检索可能暂时找不到它。";
    return {
      title: `${toolId}: ${settingId}`,
      output: `设定文档已生效（${done}）→ ${filePath}。${search}`,
      metadata: {
        ok: true,
        applied: true,
        settingId,
        filePath,
        appliedCount,
        indexed,
        summary: shownFile(projectDir, filePath),
      },
    };
  } catch (err) {
    needs.log.warn({ err, projectDir }, "[setting_md] autoApply landing failed");
    return refusal(toolId, `设定文档自动生效失败：${errorMessage(err)}。未做任何改动。`, "write_failed");
  }
}

/** Accepting the proposal applies the actions again, to the document as it is then. */
function propose(
  { log }: SettingSaveNeeds,
  { projectDir, settingId, actions }: SettingEdit,
  filePath: string,
): ToolReply {
  const current = readSettingMdFile(log, filePath);
  if (!current.ok)
    return refused(`无法读取 ${filePath} 的当前内容（${current.reason}）。请检查文件权限、确认它是常规文件后重试。`);
  const applied = applySettingMdActions(current.content, actions, { settingId });
  if (!applied.ok)
    return refused(
      `${describeApplyFailure(applied)}。未暂存任何改动——请修正操作（重新读取文档、引用精确原文）后重试。`,
    );
  const created = current.content === undefined;
  const proposed = summarizeActions(actions);
  const file = shownFile(projectDir, filePath);
  return {
    title: `${toolId}: ${settingId}`,
    output: `设定文档更新已备好（${created ? "新建文档" : "编辑"}：${proposed}）。请在对话内的对照卡审阅——确认后写入 ${file} 并同步更新检索。`,
    metadata: {
      type: "setting_md_patch",
      settingId,
      filePath,
      actions,
      before: current.content ?? "",
      after: applied.content,
      created,
      summary: file,
    },
  };
}

const shownFile = (projectDir: string, filePath: string): string => pathInProject(projectDir, filePath).slice(1);

/** As in "replace_span×2 · insert_after×1". */
function summarizeActions(actions: readonly SettingMdAction[]): string {
  const counts = new Map<string, number>();
  for (const { op } of actions) counts.set(op, (counts.get(op) ?? 0) + 1);
  return [...counts].map(([op, count]) => `${op}×${count}`).join(" · ");
}
