/*
 * Turns a tool call of the model into a web search and the outcome into text for the model plus
 * metadata. The parameters are made usable first, and without a query nobody is asked. What comes
 * back is told in one of four ways: no engine is in use, there are hits, all engines failed, or
 * the search itself threw. The handler answers in each of these cases instead of throwing.
 */
import { cutText, errorMessage, recordOf, trimmed } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { wantedCount } from "../../../ground/wanted-count";
import type { ToolHandler } from "../../../workspace/tool-calls/tool-handler";
import type { SearchHit } from "./engines/engine";
import type { EngineFailure } from "./search-chain";
import type { RunWebSearch } from "./web-search";

const HIT_LIMITS = { usual: 10, most: 10 };

const ENGINE_FAILURE_LABELS: Readonly<Record<EngineFailure["reason"], string>> = {
  timeout: "请求超时",
  "anti-bot": "触发反爬/验证码拦截",
  empty: "无结果",
  http: "HTTP 状态异常",
  network: "网络不可达/请求失败",
};

/**
 * One object serves all answers without an outcome, so its arrays must not be changed by whoever
 * receives them.
 */
const NOTHING = { count: 0, hits: [], failures: [] };

/** Whatever goes wrong is told to the model, so that it can search in another way. */
export function createWebSearchHandler(runWebSearchCore: RunWebSearch, log: Logger): ToolHandler {
  return async ({ params, abort }) => {
    const { query, limit } = coerceSearchParams(params);
    if (!query) {
      const output = "搜索参数无效，请提供搜索词（query 字符串）。";
      return { title: "web_search", output, metadata: NOTHING };
    }
    const title = `web_search: ${cutText(query, 40, "")}`;
    try {
      const { outcome, engines } = await runWebSearchCore(query, abort);
      // This has to come before the look at the hits: without engines there are no failures
      // either, and the text for a complete failure would have nothing to list.
      if (engines.length === 0) {
        const output =
          "当前搜索引擎链为空（配置的引擎均未启用）。请在设置「研究与视觉」中启用引擎或配置升级层（SearXNG / Tavily / 博查 / AnySearch）。";
        return { title, output, metadata: { ...NOTHING, engines } };
      }
      const { failures, engine, fromCache } = outcome;
      // The limit is applied only here and is not passed to the search. A later call for the same
      // query can therefore get more hits out of the same recent result.
      const hits = outcome.hits.slice(0, limit);
      const output =
        hits.length > 0
          ? formatSearchOutput(query, hits) + skippedNote(failures)
          : formatAllFailOutput(query, failures);
      return { title, output, metadata: { count: hits.length, hits, failures, engine, fromCache, engines } };
    } catch (error) {
      const problem = errorMessage(error);
      log.warn({ err: problem, query }, "web_search: unexpected failure");
      const output = `「${query}」搜索失败：${problem}。请稍后重试，或检查网络/代理设置。`;
      return { title, output, metadata: NOTHING };
    }
  };
}

/**
 * Parameters that are no record give an empty query, which the handler answers with a request for
 * one.
 */
function coerceSearchParams(params: unknown): { query: string; limit: number } {
  const { query, limit } = recordOf(params) ?? {};
  return { query: trimmed(query), limit: wantedCount(limit, HIT_LIMITS) };
}

function formatSearchOutput(query: string, hits: readonly SearchHit[]): string {
  const found = hits.map(({ title, url, snippet, engine }, index) =>
    [`${index + 1}. **${title}**（${engine}）`, `   ${url}`, ...(snippet ? [`   ${snippet}`] : [])].join("\n"),
  );
  // The day is that of UTC, which around midnight can differ from the author's own.
  const today = new Date().toISOString().slice(0, 10);
  return [`「${query}」的 web 搜索结果（${hits.length} 条）：`, `检索日期: ${today}`, ...found].join("\n\n");
}

function skippedNote(failures: readonly EngineFailure[]): string {
  if (failures.length === 0) return "";
  const skipped = failures.map(({ engine, reason }) => `${engine}（${ENGINE_FAILURE_LABELS[reason]}）`);
  return `\n\n注：以下引擎已自动跳过——${skipped.join("、")}。`;
}

/**
 * Here the detail of each failure is given too, while the note below found hits names only the
 * reason.
 */
function formatAllFailOutput(query: string, failures: readonly EngineFailure[]): string {
  return [
    `「${query}」搜索失败——所有搜索引擎均不可用：`,
    ...failures.map(({ engine, reason, detail }) => `- ${engine}（${ENGINE_FAILURE_LABELS[reason]}）：${detail}`),
    "建议：检查网络/代理设置后重试；或在设置「研究与视觉」中配置升级层搜索引擎（SearXNG / Tavily / 博查 / AnySearch）。",
  ].join("\n");
}
