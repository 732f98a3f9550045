/*
 * Builds the tools with which an agent sets single members of a field that is one record. Two
 * tables describe the fields, and one builder turns a table into a tool id with its handler. The
 * handler sorts the given updates into own and foreign members, refuses a request without any own
 * member, and passes a merge function with the answer texts to writeOrPropose. The merge lays the
 * updates over the stored record and checks the whole result, so that an invalid value ends as a
 * refusal text and not as a write.
 */
import {
  creativeBriefSchema,
  creativePreferencesSchema,
  FIELD_TO_KEY,
  type FieldValue,
  listOf,
  unplannedValue,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import { noteOfLeftOut } from "./left-out";
import { type ProjectedFieldNeeds, type Projection, writeOrPropose } from "./projected-field";
import { readPlan } from "./stored-field";
import { withWaitingPlan } from "./waiting-plan";

/** A field that is one record, of which an agent may set some members. */
interface NamedValuesTool<Field extends "creative_brief" | "creative_preferences"> {
  toolId: string;
  field: Field;
  label: string;
  editReason: string;
  /**
   * Names outside this list are never merged. The type is plain strings, so the compiler does not
   * notice a name that the schema lacks. The order here is also the order in which the answers
   * name the updated members.
   */
  members: readonly string[];
  /** Belong to another tool, which the answers point to. */
  foreignMembers: readonly string[];
  /**
   * Checks the record after the merge, not the updates alone.
   */
  schema: z.ZodType<FieldValue<Field>>;
  /**
   * Pieces of the answers: the words before the list of updated members, the name of the merged
   * record, and where to look for an invalid part.
   */
  texts: { updated: string; value: string; invalid: string };
}

export const briefUpdates: NamedValuesTool<"creative_brief"> = {
  toolId: "creative_brief_update",
  field: "creative_brief",
  label: "创作简报",
  editReason: "智能体更新创作简报",
  members: [
    "genre",
    "theme",
    "tone",
    "audience",
    "length",
    "structure_pattern",
    "rawRequirement",
    "taboos",
    "userConstraints",
  ],
  foreignMembers: ["genre_tags", "commitments", "world_constitution"],
  schema: creativeBriefSchema,
  texts: { updated: "本次更新字段", value: "简报", invalid: "本次更新传入的值" },
};

export const preferenceUpdates: NamedValuesTool<"creative_preferences"> = {
  toolId: "creative_preferences_update",
  field: "creative_preferences",
  label: "创作偏好",
  editReason: "智能体更新创作偏好",
  members: ["outline_depth", "arc_timing", "world_depth", "character_depth", "note"],
  foreignMembers: [],
  schema: creativePreferencesSchema,
  texts: { updated: "本次更新", value: "偏好", invalid: "本次更新传入的值（四轴取值须为各自档位枚举之一）" },
};

/**
 * Each part falls back on its own. If updates is a text, it becomes an empty record and the
 * request is refused below; if autoApply is the text "true", it becomes false and the update is
 * proposed instead of written.
 */
const parametersSchema = z
  .object({ updates: z.record(z.string(), z.unknown()).catch({}), autoApply: z.boolean().catch(false) })
  .catch({ updates: {}, autoApply: false });

export function namedValuesTool<Field extends "creative_brief" | "creative_preferences">(
  needs: ProjectedFieldNeeds,
  tool: NamedValuesTool<Field>,
): [toolId: string, handler: ToolHandler] {
  const { toolId, field, label, editReason, members, foreignMembers, texts } = tool;
  const handler = checkedHandler(parametersSchema, ({ updates, autoApply }, { projectDir, sessionId }) => {
    // Foreign members do not stop the rest: with genre and genre_tags given, genre goes on to the
    // merge and the note names genre_tags. With genre_tags alone, the refusal below carries the
    // note.
    const foreign = foreignMembers.filter((member) => updates[member] !== undefined);
    const note =
      foreign.length > 0
        ? ` 注意：${foreign.join(" / ")} 属于 genre_contract_update 工具的领地（题材承诺域），本次已忽略——请改用该工具提交。`
        : "";
    if (members.every((member) => updates[member] === undefined)) {
      const output = `${label}更新已跳过：没有提供可更新字段。请在 updates 中至少提供 ${members.join(" / ")} 之一。${note}`;
      return refusal(toolId, output, "invalid_params");
    }
    // A direct write merges into the project's plan as needs reads it. A proposal merges into the
    // plan as withWaitingPlan shows it for this session.
    const plan = autoApply ? needs : withWaitingPlan(needs, sessionId);
    return writeOrPropose(
      needs,
      {
        toolId,
        field,
        label,
        editReason,
        project: (folder) => merge(plan, tool, folder, updates),
        applied: ({ updatedFields }) => ({
          output: `${label}已直接生效（${texts.updated}：${updatedFields.join(", ")}；版本号随之更新）。${note}`,
          metadata: {
            ok: true,
            applied: true,
            updatedFields,
            summary: `${field} · ${updatedFields.join(", ")} 已更新（自动应用）`,
          },
        }),
        ready: ({ updatedFields }) => ({
          output: `${label}更新已备好（${texts.updated}：${updatedFields.join(", ")}）——默认会先呈现给作者，由作者决定是否采纳。${note}`,
        }),
        failed: (reason) => `${label}自动生效失败：${reason}。更新已通过校验，但未做任何改动。`,
        leftToAuthor: (reason) =>
          `自动生效被拒（${reason}）。提议没有丢失——已转为呈给作者审阅，由作者决定是否采纳（被锁定的字段拒绝自动生效是设计行为）。${note}`,
      },
      { projectDir, autoApply },
    );
  });
  return [toolId, handler];
}

interface MergedValues<Field extends "creative_brief" | "creative_preferences"> extends Projection<Field> {
  updatedFields: string[];
}

/** Each given value replaces the stored one whole; a blank text leaves it as it is. */
function merge<Field extends "creative_brief" | "creative_preferences">(
  needs: ProjectedFieldNeeds,
  { field, label, members, schema, texts }: NamedValuesTool<Field>,
  projectDir: string,
  updates: Record<string, unknown>,
): MergedValues<Field> | string {
  const document = readPlan(needs, projectDir, { field, label });
  if (typeof document === "string") return `${label}更新被拒：${document}。`;
  // Null, false, 0 and an empty list count as given and go to the schema; only undefined and blank
  // text drop out.
  const isGiven = (value: unknown) => value !== undefined && !(typeof value === "string" && value.trim() === "");
  const updatedFields = members.filter((member) => isGiven(updates[member]));
  const given = Object.fromEntries(updatedFields.map((member) => [member, updates[member]]));
  // A field that was never planned starts from its unplanned value, so the first update takes the
  // same path as later ones.
  const stored: Record<string, unknown> = document[FIELD_TO_KEY[field]] ?? unplannedValue(field);
  // The merge is shallow: stored taboos [a, b] with given taboos [c] become [c], while a stored
  // genre that was not given stays. The note below compares the old and new lists of each updated
  // member.
  const merged = schema.safeParse({ ...stored, ...given });
  const note = updatedFields.map((member) => noteOfLeftOut(listOf(stored[member]), listOf(given[member]))).join("");
  if (merged.success) return { value: merged.data, document, updatedFields, note };
  // What is stored has passed the same schema.
  const [issue] = merged.error.issues;
  // Names the top-level member of the first issue only: a fault in the second taboo is reported
  // under taboos.
  const fault = `${String(issue?.path[0] ?? "?")}：${issue?.message ?? "未知"}`;
  return `${label}更新被拒：合并后的${texts.value}数据校验失败（${fault}）。出问题的部分是${texts.invalid}。`;
}
