import {
  type CreativeFieldKey,
  type FieldValue,
  isFilledText,
  isRecord,
  itemId,
  type ProjectDocument,
  recordOf,
  recordsIn,
  validationIssues,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { checkChanges } from "../../workspace/project-document/check-changes";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import { type Answer, type ProjectedFieldNeeds, type Projection, writeOrPropose } from "./projected-field";
import { type PlannedField, readField } from "./stored-field";
import { withWaitingPlan } from "./waiting-plan";

export interface EditedField<Field extends CreativeFieldKey, Action> extends Projection<Field> {
  actions: readonly Action[];
  /** Missing when nothing was planned yet. */
  stored: FieldValue<Field> | undefined;
}

/** A tool that edits one field of the plan by a list of actions. */
export interface ActionListTool<Field extends CreativeFieldKey, Action> extends PlannedField<Field> {
  toolId: string;
  editReason: string;
  actionSchema: z.ZodType<Action>;
  valueSchema: z.ZodType<FieldValue<Field>>;
  /** The operations, for a model that sent none. Without this text an empty list is as good as any other. */
  emptyListHint?: string;
  /** The operations, for a model that sent a wrong one. */
  operations: string;
  /** What the edited value is called where it is invalid, and what the model should look at. */
  invalidValue: { name: string; hint: string };
  /** The refusal of actions that do not fit the stored value. */
  refuse?(stored: FieldValue<Field>, actions: readonly Action[]): string | undefined;
  apply(stored: FieldValue<Field>, actions: readonly Action[], document: ProjectDocument): FieldValue<Field>;
  applied(edited: EditedField<Field, Action>): Answer;
  ready(edited: EditedField<Field, Action>): Answer;
  /** Follows the reason for which nothing was written. */
  failureHint?: string;
  leftToAuthor?(reason: string): string;
}

/** Arguments that were cut off arrive empty, and only a plain true may write. */
const parametersSchema = z
  .object({ actions: z.array(z.unknown()).catch([]), autoApply: z.boolean().catch(false) })
  .catch({ actions: [], autoApply: false });

export function actionListTool<Field extends CreativeFieldKey, Action>(
  needs: ProjectedFieldNeeds,
  tool: ActionListTool<Field, Action>,
): [toolId: string, handler: ToolHandler] {
  const { toolId, label, emptyListHint, operations, failureHint = "操作已通过校验，但未做任何改动。" } = tool;
  const refused = (output: string) => refusal(toolId, output, "refused");
  const handler = checkedHandler(parametersSchema, ({ actions, autoApply }, { projectDir, sessionId }) => {
    if (actions.length === 0 && emptyListHint) {
      return refused(`${label}更新已跳过：操作列表为空。请至少提供一条操作——${emptyListHint}。`);
    }
    const parsed = z.array(tool.actionSchema).safeParse(actions);
    if (!parsed.success) {
      const reason = validationIssues(parsed.error).join("; ");
      return refused(`${label}更新被拒：操作格式无效（${reason}）。可用操作为 ${operations}。`);
    }
    const plan = autoApply ? needs : withWaitingPlan(needs, sessionId);
    const update = {
      ...tool,
      project: (folder: string) => project(plan, tool, folder, parsed.data),
      failed: (reason: string) => `${label}自动生效失败：${reason}。${failureHint}`,
    };
    return writeOrPropose(needs, update, { projectDir, autoApply });
  });
  return [toolId, handler];
}

function project<Field extends CreativeFieldKey, Action>(
  needs: ProjectedFieldNeeds,
  tool: ActionListTool<Field, Action>,
  projectDir: string,
  actions: readonly Action[],
): EditedField<Field, Action> | string {
  const { field, label, invalidValue } = tool;
  const reading = readField(needs, projectDir, tool);
  if (reading.state === "corrupt") {
    return `${label}更新被拒：${reading.reason}。请先在项目设定文件中修复或移除损坏的 ${field}，再重新提交增量编辑。`;
  }
  const { value: stored, document, state } = reading;
  const refusal = tool.refuse?.(stored, actions);
  if (refusal) return `${label}更新被拒：${refusal}`;
  const checked = checkChanges(tool.valueSchema, tool.apply(stored, actions, document), stored);
  if (!checked.success) {
    const reason = validationIssues(checked.error).join("; ");
    return `${label}更新被拒：投影后的${invalidValue.name}数据校验失败（${reason}）。${invalidValue.hint}`;
  }
  const note = missedRemovals(stored, actions);
  return { value: checked.data, actions, document, stored: state === "ok" ? stored : undefined, note };
}

/** Removing what is not there is no fault, but the model should know that the id was wrong. */
function missedRemovals(stored: unknown, actions: readonly unknown[]): string {
  const steps = recordsIn(actions);
  const isRemoval = ({ op, type }: Record<string, unknown>) => `${op ?? type}`.startsWith("remove_");
  if (!steps.some(isRemoval)) return "";
  const lists = [stored, ...Object.values(recordOf(stored) ?? {})];
  const known = new Set(lists.flatMap((list) => recordsIn(list).map(itemId)));
  const missed: string[] = [];
  for (const step of steps) {
    const { op: _op, type: _type, ...members } = step;
    for (const member of Object.values(members)) {
      if (isRecord(member)) known.add(itemId(member));
      else if (isRemoval(step) && isFilledText(member) && !known.has(member)) missed.push(`「${member}」`);
    }
  }
  return missed.length > 0 ? `\n没有找到${missed.join("、")}，已跳过对它的移除。` : "";
}
