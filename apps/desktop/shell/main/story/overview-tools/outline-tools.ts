import { existsSync } from "node:fs";
import { join } from "node:path";
import { decodeFileToUtf8, readRegularFile } from "@tessary/desktop-agent";
import { listOf } from "@tessary/shared-contracts";
import { z } from "zod";
import { PROJECT_FILE } from "../../workspace/project-document/document-store";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolCall, ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { beginningWithinBounds } from "../../workspace/tool-calls/tool-replies";
import { fieldPatch } from "../field-updates/projected-field";
import type { StoredFieldNeeds } from "../field-updates/stored-field";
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

/** Proposes a whole new outline. */
export const outlineUpdateHandler = (needs: StoredFieldNeeds) =>
  checkedHandler(outlineParameters, async ({ outline }, { projectDir }): Promise<ToolReply> => {
    const document = await readDocument(needs, projectDir, "outline");
    return {
      title: "outline_update",
      output: `大纲更新已备好（共 ${listOf(outline.phases).length} 个阶段）。请在大纲面板审阅——确认后写入项目设定。`,
      metadata: fieldPatch(document, "outline", outline),
    };
  });

export async function projectMetaHandler({ projectDir }: ToolCall): Promise<ToolReply> {
  const file = join(projectDir, PROJECT_FILE);
  const title = "project_meta";
  if (!existsSync(file)) return { title, output: "未找到项目设定文件。" };
  const text = decodeFileToUtf8(await readRegularFile(file));
  return { title, output: beginningWithinBounds(text, `可用 read_file 读取 ${PROJECT_FILE}，传 offset 往后翻页。`) };
}
