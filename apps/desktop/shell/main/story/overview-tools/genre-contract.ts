/*
 * Prepares a change to the genre promises of a work without writing it: the reply carries patches
 * that the author has to confirm. The three lists given are first reduced to their usable items,
 * then laid over the creative brief and the world setting of the current document. The two fields
 * are compared separately, since tags and commitments live in the brief and the constitution in
 * the world setting. Bad input, an unreadable document and a change that alters nothing each end
 * early with their own reply.
 */
import { isFilledText, recordOf, recordsIn, unplannedValue } from "@tessary/shared-contracts";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import { noteOfLeftOut } from "../field-updates/left-out";
import { fieldPatch, unchanged } from "../field-updates/projected-field";
import type { StoredFieldNeeds } from "../field-updates/stored-field";
import { withWaitingPlan } from "../field-updates/waiting-plan";
import { readDocument } from "./read-document";

const title = "genre_contract_update";

/** What of a list can be used. A list of which nothing can is no wish to clear the field: it counts as not given. */
function usable<Item>(value: unknown, keep: (items: unknown[]) => Item[]): Item[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const kept = keep(value);
  // An empty list is a wish to clear and stays an empty list. A list of [3] has no text in it and
  // gives undefined, while [3, "悬疑"] gives ["悬疑"].
  return kept.length > 0 || value.length === 0 ? kept : undefined;
}

const texts = (items: unknown[]) => items.filter(isFilledText);
/**
 * A promise needs both type and content filled. The object is built anew, so further keys of the
 * input do not reach the document.
 */
const promises = (items: unknown[]) =>
  recordsIn(items).flatMap(({ type, content }) =>
    isFilledText(type) && isFilledText(content) ? [{ type, content }] : [],
  );

const unreadable = (field: string): ToolReply =>
  refusal(
    title,
    `题材承诺更新被拒：项目设定文件无法读取（可能损坏或缺失）。请先修复项目文件，再提交${field}相关编辑。`,
    "unreadable",
  );

/** Proposes what the work promises to readers of its genre: part of it lies in the brief, part in the world's frame. */
export const genreContractUpdateHandler =
  (needs: StoredFieldNeeds): ToolHandler =>
  async ({ params, projectDir, sessionId }) => {
    const given = recordOf(params) ?? {};
    const genre_tags = usable(given.genre_tags, texts);
    const commitments = usable(given.commitments, promises);
    const world_constitution = usable(given.world_constitution, texts);
    // An empty array is truthy, so a field to be cleared is listed here with (0) and counts as
    // given.
    const parts = Object.entries({ genre_tags, commitments, world_constitution }).flatMap(([name, items]) =>
      items ? [`${name} (${items.length})`] : [],
    );
    if (parts.length === 0) {
      const output = "未提供任何题材承诺字段（genre_tags / commitments / world_constitution），没有可更新的内容。";
      return refusal(title, output, "invalid_params");
    }
    // Serves only to name the field in the refusal. If both fields are touched, the brief is the
    // one named.
    const touchesBrief = genre_tags !== undefined || commitments !== undefined;
    const document = await readDocument(withWaitingPlan(needs, sessionId), projectDir, "genre_contract");
    if (!document) return unreadable(touchesBrief ? "创作简报（creative_brief）" : "世界设定（world_setting）");

    const { world_setting: worldSetting = unplannedValue("world_setting") } = document;
    // Spreading undefined adds nothing, so a list that was not given keeps its stored value, while
    // an empty list overwrites it.
    const brief = {
      ...(document.creative_brief ?? unplannedValue("creative_brief")),
      ...(genre_tags && { genre_tags }),
      ...(commitments && { commitments }),
    };
    const world = { ...worldSetting, ...(world_constitution && { world_constitution }) };
    const changes = [fieldPatch(document, "creative_brief", brief), fieldPatch(document, "world_setting", world)];
    // Whichever field really changes first becomes the main patch. If only the world setting
    // differs, its patch lands in change and worldPatch stays undefined; the second slot is filled
    // only when both fields differ.
    const [change, worldPatch] = changes.filter(({ data }) => data.length > 0);
    if (!change) return { title, ...unchanged("题材承诺") };
    // Each new list replaces the old one whole, so the reply compares it with the stored list to
    // tell what was left out. Promises are matched by content, which means that a changed type
    // alone does not count as left out.
    const note = [
      genre_tags && noteOfLeftOut(document.creative_brief?.genre_tags, genre_tags),
      commitments &&
        noteOfLeftOut(document.creative_brief?.commitments, commitments, { keyOf: ({ content }) => content }),
      world_constitution && noteOfLeftOut(worldSetting.world_constitution, world_constitution),
    ];
    return {
      title,
      output: `题材承诺更新已备好（${parts.join("、")}）。请在补丁面板审阅——确认后写入项目设定。${note.filter(Boolean).join("")}`,
      metadata: { ...change, ...(worldPatch && { worldConstitutionPatch: worldPatch }) },
    };
  };
