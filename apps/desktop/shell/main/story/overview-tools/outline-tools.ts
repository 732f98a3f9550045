/*
 * Answers three tool calls about a project: its outline as JSON, a proposed change to that
 * outline, and the text of its settings file. An update takes the stored field together with the
 * session's waiting plan, lays the sent members over it, checks the whole against the schema and
 * hands the result to proposeField, so nothing is written here. The settings file, by contrast, is
 * read from disk directly and shortened in two stages when it is long.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { decodeFileToUtf8, readRegularFile } from "@tessary/desktop-agent";
import { outlineV2Schema, validationIssues } from "@tessary/shared-contracts";
import { z } from "zod";
import { PROJECT_FILE } from "../../workspace/project-document/document-store";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolCall, ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { beginningWithinBounds, MOST_OUTPUT_CHARACTERS, refusal } from "../../workspace/tool-calls/tool-replies";
import { noteOfLeftOut } from "../field-updates/left-out";
import { proposeField } from "../field-updates/projected-field";
import { consultField, type StoredFieldNeeds } from "../field-updates/stored-field";
import { withWaitingPlan } from "../field-updates/waiting-plan";
import { readDocument } from "./read-document";

/** Callers parse the answer: it is the outline and nothing else, or a sentence when there is none. */
export const outlineReadHandler =
  (needs: StoredFieldNeeds): ToolHandler =>
  async ({ projectDir }) => {
    const outline = (await readDocument(needs, projectDir, "outline"))?.outline_v2;
    const output = outline ? JSON.stringify(outline, null, 2) : "项目尚未建立大纲（outline 为空）。";
    return { title: "outline_read", output };
  };

const outlineParameters = z.object({
  outline: z.record(z.string(), z.unknown(), { error: "outline must be an object" }),
});

/** Proposes new members of the outline. An empty text or list clears one. */
export const outlineUpdateHandler = (needs: StoredFieldNeeds) =>
  checkedHandler(outlineParameters, async ({ outline }, { projectDir, sessionId }): Promise<ToolReply> => {
    const title = "outline_update";
    const reading = await consultField(withWaitingPlan(needs, sessionId), projectDir, {
      field: "outline",
      label: "大纲",
    });
    if (reading.state === "corrupt") return refusal(title, `大纲更新被拒：${reading.reason}。`, "unreadable");
    // A null member is dropped here, so the stored value shows through. An empty string stays in,
    // because the next line has to collect its name.
    const given = Object.entries(outline).filter(([, value]) => value !== null);
    const isCleared = new Set(given.flatMap(([name, value]) => (value === "" ? [name] : [])));
    // Names are cleared after the overlay, not before: that removes the stored value along with
    // the empty string. With a stored main_goal "寻灯", sending "" leaves no main_goal at all for
    // the schema to check.
    const laidOver = Object.entries({ ...reading.value, ...Object.fromEntries(given) });
    const checked = outlineV2Schema.safeParse(Object.fromEntries(laidOver.filter(([name]) => !isCleared.has(name))));
    if (!checked.success)
      return refusal(title, `大纲更新被拒：${validationIssues(checked.error).join("; ")}。`, "refused");
    // Phases are matched by id, so a new phase with an old title doesn't stand in for the old one:
    // if p1 is stored and p2 is sent under the same title, the note still names that title.
    const note = noteOfLeftOut(reading.value.phases, checked.data.phases, {
      keyOf: ({ id }) => id,
      nameOf: (phase) => phase.title,
    });
    return proposeField(title, { field: "outline", label: "大纲" }, { ...reading, value: checked.data, note }, () => ({
      output: `大纲更新已备好（共 ${checked.data.phases.length} 个阶段）。请在大纲面板审阅——确认后写入项目设定。`,
    }));
  });

export async function projectMetaHandler({ projectDir }: ToolCall): Promise<ToolReply> {
  const file = join(projectDir, PROJECT_FILE);
  const title = "project_meta";
  if (!existsSync(file)) return refusal(title, "未找到项目设定文件。", "unreadable");
  const text = decodeFileToUtf8(await readRegularFile(file));
  // Long fields go first, so that later short ones still fit. The bound on the next line then cuts
  // whatever is still too long.
  const told = text.length > MOST_OUTPUT_CHARACTERS ? withoutLongFields(text) : text;
  return { title, output: beginningWithinBounds(told, `可用 read_file 读取 ${PROJECT_FILE}，传 offset 往后翻页。`) };
}

const LONGEST_FIELD_CHARACTERS = 8_000;

/** The chapters of a long book would take up the whole answer, and they have tools of their own. */
function withoutLongFields(yaml: string): string {
  // The lookahead consumes nothing, so joining the pieces gives the text back. Indented lines,
  // comments and list items at the margin stay with the key above them.
  const fields = yaml.split(/^(?=[^\s#-])/m);
  // The meta field is told whole whatever its length.
  const isTold = (field: string) => field.length <= LONGEST_FIELD_CHARACTERS || field.startsWith("meta:");
  return fields
    .map((field) => (isTold(field) ? field : `${field.slice(0, field.indexOf(":"))}: # 太长，没有列出\n`))
    .join("");
}
