/*
 * Gathers the tools that deal with a work as a whole into one map from tool name to handler, and
 * implements two of them itself. Handlers that need documents, the log or the window are given the
 * needs when the map is made; the others work from the call alone. The overview update turns the
 * usable texts of a call into a proposal without reading the project, and the style request merely
 * sends a message to the window.
 */
import { characterBoundary, isRecord, isWrittenText } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { ToolCall, ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import type { StoredFieldNeeds } from "../field-updates/stored-field";
import { genreContractUpdateHandler } from "./genre-contract";
import { outlineReadHandler, outlineUpdateHandler, projectMetaHandler } from "./outline-tools";
import { dismissStaleFieldsHandler, listStaleFieldsHandler, type StaleFieldNeeds } from "./stale-fields";

export type OverviewToolsNeeds = StoredFieldNeeds & StaleFieldNeeds;

/** The tools on the work as a whole. */
export function createOverviewTools(needs: OverviewToolsNeeds): ToolHandlers {
  return new Map<string, ToolHandler>([
    ["outline_read", outlineReadHandler(needs)],
    ["outline_update", outlineUpdateHandler(needs)],
    ["project_meta", projectMetaHandler],
    ["overview_update", overviewUpdateHandler],
    ["genre_contract_update", genreContractUpdateHandler(needs)],
    ["request_style_input", (call) => requestStyleInputHandler(needs.toolEvents, call)],
    ["list_stale_fields", listStaleFieldsHandler(needs)],
    ["dismiss_stale_fields", dismissStaleFieldsHandler(needs)],
  ]);
}

/**
 * This list decides both which members are accepted and the order in which replies name them.
 * Other members of the call are ignored.
 */
const OVERVIEW_KEYS = ["name", "logline", "synopsis", "genre", "theme", "tone"];

function overviewUpdateHandler({ params }: ToolCall): ToolReply {
  const title = "overview_update";
  const given = isRecord(params) ? params : {};
  // Blank or non-text values are passed over one by one; the call is refused when none is left.
  // For { tone: "冷峻 ", genre: " ", theme: 3 } the keys are just tone.
  const keys = OVERVIEW_KEYS.filter((key) => isWrittenText(given[key]));
  if (keys.length === 0) {
    const output = `未提供任何总览字段，没有可更新的内容。可以写的有 ${OVERVIEW_KEYS.join("、")}，都是文字。`;
    return refusal(title, output, "invalid_params");
  }
  // The values are taken as given, outer spaces included; the check above does not alter them.
  const data = Object.fromEntries(keys.map((key) => [key, given[key]]));
  return {
    title,
    output: `总览更新已备好（${keys.join("、")}）。请在总览页审阅——确认后写入项目设定。`,
    // These texts have no version of their own.
    metadata: { type: "field_patch", field: "overview", action: "set", data, fieldVersion: 1 },
  };
}

const PROMPT_MAX_CHARS = 300;

/** Nobody learns whether the dialog opened: the author's answer comes as a message of its own. */
function requestStyleInputHandler(
  { notifyUI }: Pick<ToolEvents, "notifyUI">,
  { params, projectDir }: ToolCall,
): ToolReply {
  const given = isRecord(params) && isWrittenText(params.prompt) ? params.prompt.trim() : undefined;
  // Counted in UTF-16 units and cut without splitting a character: 299 characters followed by a
  // two-unit emoji are cut to 299. Without a prompt, ?. skips the whole call, so characterBoundary
  // is never given undefined.
  const prompt = given?.slice(0, characterBoundary(given, PROMPT_MAX_CHARS));
  // Sent even when there is no usable prompt; the dialog is then requested with prompt undefined.
  notifyUI({ type: "style_input_requested", projectPath: projectDir, prompt });
  return {
    title: "request_style_input",
    output:
      "已请求界面弹出风格片段对话框，请作者粘贴想模仿的小说原文（至少 300 字，可附备注）。若作者没有看到弹窗（例如刚好切换了项目），就改为在对话里直接请作者粘贴片段。作者提交后，内容会作为一条新消息进入对话，到时再继续；等待期间不要自行编造片段内容，作者也可能取消或跳过——那时同样改用对话直接询问。",
    metadata: { ok: true },
  };
}
