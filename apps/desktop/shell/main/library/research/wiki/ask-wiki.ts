import { errorMessage, isFilledText, parseJson, recordOf } from "@tessary/shared-contracts";
import { readTextWithCap } from "../../../../research-network/capped-body";
import type { HostSpacing } from "../../../../research-network/host-spacing";
import { assertPublicHttpUrl } from "../../../../research-network/public-address";
import type { NetFetch } from "../../../../research-network/research-fetch";
import { hostOf } from "../web-search/engines/engine";

/** In JSON, a Han character can take six bytes. */
const REPLY_MAX_BYTES = 8 * 1024 * 1024;

/** What a wiki said, or for the author why it said nothing of use. */
export type WikiReply = { json: unknown } | { problem: string };

export const STRANGE_REPLY = "响应格式异常";

/** Never fails. Calls to one site are kept apart, whoever makes them. */
export type AskWiki = (url: string, allowlist: readonly string[], signal?: AbortSignal) => Promise<WikiReply>;

export const createAskWiki =
  (netFetch: NetFetch, spacing: HostSpacing): AskWiki =>
  async (url, allowlist, signal) => {
    await spacing.acquire(hostOf(url));
    const guard = (address: string) => assertPublicHttpUrl(address, allowlist);
    try {
      // Asked here as well, for a plain answer: within the request, a refusal is one of many failures.
      await guard(url);
      const response = await netFetch(url, {}, { signal, guard });
      if (!response.ok) {
        response.discard();
        return { problem: `HTTP ${response.status}` };
      }
      const json = parseJson(await readTextWithCap(response, REPLY_MAX_BYTES, url));
      if (json === undefined) return { problem: "响应不是合法 JSON" };
      const problem = extractApiError(json);
      return problem ? { problem } : { json };
    } catch (error) {
      return { problem: errorMessage(error) };
    }
  };

function extractApiError(json: unknown): string | undefined {
  const { code, info } = recordOf(recordOf(json)?.error) ?? {};
  if (isFilledText(info)) return `${isFilledText(code) ? code : "api-error"}：${info}`;
  return isFilledText(code) ? code : undefined;
}
