/*
 * Takes a finding from a tool call, gives it a free id, writes it as a Markdown file with front
 * matter below the user's craft folder and has it indexed at once. Input passes through the
 * schema, then the check of the required fields, then the save, and each way out is a reply for
 * the agent. The order matters: ids are listed first, then name, path check and write follow
 * without a wait, and indexing comes last. A failure before the file is written means that nothing
 * was saved, while a failed index leaves a saved document.
 */
import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import { errorMessage, textUnlessBlank, trimmedUnlessBlank } from "@tessary/shared-contracts";
import { z } from "zod";
import { firstFreeSlug, slugifyDocument } from "../../../ground/document-slug";
import type { Logger } from "../../../ground/logging/process-logger";
import { isSafePath } from "../../../ground/path-safety/containment";
import { documentTitle } from "../../../story/story-index/markdown-document";
import { writeYaml } from "../../../workspace/project-document/yaml-text";
import { checkedHandler } from "../../../workspace/tool-calls/checked-handler";
import type { ToolHandler, ToolReply } from "../../../workspace/tool-calls/tool-handler";
import type { Craft } from "../craft";

export interface SaveCraftDocumentNeeds {
  craft: Pick<Craft, "craftFolders" | "documents">;
  log: Logger;
}

const toolId = "save_craft_doc";

/** Where documents of agents lie, below those of the author. */
const RESEARCH_SUBDIR = "research";

/**
 * Accepts a value of any type, so that a blank or missing field does not fail in the schema but
 * reaches the handler, which names all required fields in one reply.
 */
const text = z.unknown().optional().transform(trimmedUnlessBlank);
const parameters = z.object({
  craft_type: text,
  title: text,
  // Untrimmed: an indented first line means something in Markdown.
  content: z.unknown().optional().transform(textUnlessBlank),
  tags: z
    .unknown()
    .optional()
    .transform((value) => {
      // Drops single bad tags instead of refusing the call: [" 河运 ", "", 3] becomes ["河运"].
      const tags = Array.isArray(value) ? value.flatMap((tag) => trimmedUnlessBlank(tag) ?? []) : [];
      // An empty list counts as no tags, so the reply leaves that part out.
      return tags.length > 0 ? tags : undefined;
    }),
  sourceUrl: text,
  sourceNote: text,
  filename: text,
});

/**
 * Narrows the three required fields to strings. The handler builds such a value only after it has
 * checked them.
 */
interface NewCraftDocument extends z.output<typeof parameters> {
  craft_type: string;
  title: string;
  content: string;
}

/** Keeps what an agent found out for all projects, as a document of its own that the craft search finds at once. */
export function createSaveCraftDocHandler({ craft, log }: SaveCraftDocumentNeeds): ToolHandler {
  const { craftFolders, documents } = craft;

  // Covers the ids of all listed craft documents, since an id can come from front matter and need
  // not match a file name. When listing fails, the check for files still keeps earlier research
  // documents from being overwritten.
  const listTakenIds = async (): Promise<ReadonlySet<string>> => {
    try {
      return new Set((await documents.listCraftMdFiles()).map(({ craftId }) => craftId));
    } catch (error) {
      log.warn({ err: errorMessage(error) }, `${toolId}: cannot list craft documents - checking for files alone`);
      return new Set();
    }
  };

  /** Answers why the document cannot be found yet. */
  const index = async (filePath: string, craftId: string): Promise<string | undefined> => {
    // Returns the failure instead of throwing it: the file is already there, and a throw would end
    // in the reply that the document was not written.
    try {
      await documents.reindexCraftDoc({ filePath, craftId, sourceKind: "user" });
      return undefined;
    } catch (error) {
      const err = errorMessage(error);
      log.warn({ filePath, err }, `${toolId}: reindex failed - file saved, the watcher will index it`);
      return err;
    }
  };

  const save = async (document: NewCraftDocument): Promise<ToolReply> => {
    const fileOf = (slug: string) => join(craftFolders.user, RESEARCH_SUBDIR, `${slug}.md`);
    // Two saves at once may both get a list without the other's id. The existsSync below then sees
    // the file of the one that wrote first.
    const taken = await listTakenIds();
    // Nothing may wait from here to the written file: another agent could save under the same name.
    const craftId = firstFreeSlug(
      slugifyDocument(document.filename ?? document.title),
      (slug) => !taken.has(slug) && !existsSync(fileOf(slug)),
    );
    const filePath = fileOf(craftId);
    // Must come before mkdirSync, so that a refused save creates neither folder nor file. A linked
    // research folder can lead outside even with a harmless slug.
    if (!isSafePath(craftFolders.user, filePath)) {
      log.warn({ filePath }, `${toolId}: target lies outside the craft folder - refused`);
      const output = `策展保存被拒：目标路径越出 craft KB 根目录（${filePath}）。请简化 title/filename 后重试。`;
      return { title: toolId, output };
    }
    mkdirSync(dirname(filePath), { recursive: true });
    atomicWriteFileSync(filePath, writeDocument(craftId, document));

    // A failure here changes the last sentence of the reply and the indexed flag, while ok stays
    // true because the document is saved.
    const failure = await index(filePath, craftId);
    const { craft_type: craftType, tags } = document;
    const facts = [`craft_type: ${craftType}`, ...(tags ? [`tags: ${tags.join(" / ")}`] : []), `id: ${craftId}`];
    const output = [
      `已策展入全局 craft KB：${filePath}`,
      `（${facts.join("，")}）`,
      failure === undefined
        ? "craft KB 已重建索引，query_craft 即刻可检回。"
        : `索引重建失败（${failure}）——文档已保存，craft KB watcher 会自动补索引（或设置页手动重建）。`,
    ].join("\n");
    const metadata = { ok: true, filePath, craftId, craftType, indexed: failure === undefined };
    return { title: `${toolId}: ${craftId}`, output, metadata };
  };

  return checkedHandler(parameters, async (given) => {
    const { craft_type, title, content } = given;
    if (!craft_type || !title || !content) {
      const output = "策展保存被拒：craft_type / title / content 均为必填（content 为 markdown 正文）。请补全后重试。";
      return { title: toolId, output };
    }
    try {
      // The await is needed: without it a rejected save would pass by the catch below and reach
      // the caller as an error.
      return await save({ ...given, craft_type, title, content });
    } catch (thrown) {
      const error = errorMessage(thrown);
      log.warn({ title, err: error }, `${toolId} failed`);
      const output = `策展保存失败：${error}。文档未写入（或写入不完整），请重试或检查磁盘权限。`;
      return { title: toolId, output, metadata: { ok: false, error } };
    }
  });
}

function writeDocument(id: string, document: NewCraftDocument): string {
  const { craft_type, title, content, tags, sourceUrl, sourceNote } = document;
  const date = new Date().toISOString().slice(0, 10);
  const source = `${sourceUrl ?? "agent 研究策展"} | 检索 ${date}`;
  // A line break would cut the heading short, so each becomes a space: "渡船：\n夜灯" gives "# 渡船： 夜灯".
  // Content with a title of its own gets no second one.
  const heading = documentTitle(content) === undefined ? `# ${title.replace(/\r\n?|\n/g, " ")}\n\n` : "";
  // The closing --- follows directly, so the YAML has to end with a line break. The content is
  // added untrimmed.
  return `---\n${writeYaml({ id, craft_type, tags, source, source_note: sourceNote })}---\n${heading}${content}`;
}
