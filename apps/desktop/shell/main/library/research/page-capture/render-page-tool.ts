/*
 * Answers one tool call by having a page captured in the browser and laying the result out as
 * text, with the screenshots named by their paths. Parameters are coerced rather than rejected, so
 * only an address that comes out empty ends the call before the capture. A failed capture arrives
 * as an outcome and an unexpected throw is caught, and both end as an answer that sends the model
 * on to web_fetch.
 */
import { capFetchedText, cutText, errorMessage, recordOf, trimmed } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { ToolHandler } from "../../../workspace/tool-calls/tool-handler";
import { sourceLines } from "../source-lines";
import type { CaptureRenderedPage } from "./capture-page";

const TEXT_CAP = 16_000;

export interface RenderPageNeeds {
  captureRenderedPage: CaptureRenderedPage;
  researchFetchAllowlist: () => readonly string[];
  log: Logger;
}

export function createRenderPageHandler(needs: RenderPageNeeds): ToolHandler {
  return async ({ params, projectDir, abort }) => {
    const { url, ...wanted } = coerceRenderParams(params);
    if (!url) {
      const output = "参数无效，请提供要渲染捕获的 URL（url 字符串，http/https）。";
      return { title: "render_page", output, metadata: { error: "invalid-params" } };
    }
    const title = `render_page: ${cutText(url, 40, "")}`;
    try {
      // Asked for at every call and within the try, so a failure to read it also ends as an
      // answer.
      const allowlist = needs.researchFetchAllowlist();
      const outcome = await needs.captureRenderedPage(url, { ...wanted, projectDir, signal: abort, allowlist });
      if (!outcome.ok) {
        const output = `${outcome.error}\n可改用 web_fetch 抓取原始 HTML（若页面不依赖 JS 渲染）。`;
        return { title, output, metadata: { url, error: outcome.error } };
      }
      const { text, images, notes } = outcome;
      // With includeText false the text part is missing altogether. With it on, a page without
      // text still gets a line saying so, which keeps the two cases apart for the model.
      const output = [
        ...(wanted.includeText ? [textChannel(text)] : []),
        ...pictureChannel(images),
        ...notes.map((note) => `备注: ${note}`),
        ...sourceLines(url),
      ].join("\n");
      return { title, output, metadata: { url, images, notes, ...wanted, chars: text.length } };
    } catch (error) {
      const message = errorMessage(error);
      needs.log.warn({ err: message, url }, "render_page: unexpected failure");
      const output = `渲染捕获失败：${message}。可改用 web_fetch 抓取原始 HTML。`;
      return { title, output, metadata: { url, error: "unexpected" } };
    }
  };
}

/**
 * The flags fall to opposite sides when they are absent or of another type: only a literal true
 * expands and only a literal false drops the text. So "true" for expandCollapsibles gives false,
 * and 0 for includeText gives true.
 */
function coerceRenderParams(params: unknown) {
  const { url, expandCollapsibles, includeText } = recordOf(params) ?? {};
  return {
    url: trimmed(url),
    expandCollapsibles: expandCollapsibles === true,
    includeText: includeText !== false,
  };
}

const textChannel = (text: string): string =>
  capFetchedText(text.trim(), TEXT_CAP).text || "（页面无可提取文本——可能是纯视觉页，请看截图）";

function pictureChannel(images: readonly string[]): string[] {
  if (images.length === 0) return ["截图: （本次未产出截图，见下方备注）"];
  return [
    "截图:",
    ...images.map((path) => `- ${path}`),
    "注: 截图可用 analyze_image 工具做视觉分析；若 analyze_image 返回手动模式（未配视觉模型），按其提示把图+提示词转告用户手动分析后传回。",
  ];
}
