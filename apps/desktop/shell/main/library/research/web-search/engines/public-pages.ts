/*
 * Searches Bing, Baidu and DuckDuckGo through the pages they serve to browsers. Each adapter
 * fetches a page, rejects HTTP errors, has the HTML read by readResultPage and then either returns
 * hits or throws. Baidu alone needs a visit beforehand, for a cookie that its adapter keeps.
 */
import type { OutsideAddresses } from "../../outside-addresses";
import {
  assertAnswered,
  type EngineAdapter,
  type EngineFetch,
  EngineUnavailableError,
  hitsOrFailure,
  hostOf,
} from "./engine";
import type { ReadResultPage } from "./result-page";

export interface PublicPageNeeds {
  addresses: OutsideAddresses;
  fetchEngine: EngineFetch;
  readResultPage: ReadResultPage;
}

// The engines whose public pages are read. They need no key, and may take a program for a robot.

export function createBingHtmlAdapter({ addresses, fetchEngine, readResultPage }: PublicPageNeeds): EngineAdapter {
  return {
    id: "bing",
    hosts: [hostOf(addresses.bing)],
    async search(query, signal) {
      const url = `${addresses.bing}/search?q=${encodeURIComponent(query)}`;
      const reply = await fetchEngine(url, {}, { signal });
      assertAnswered(reply, url);
      const { hits, isBlocked } = await readResultPage({ engine: "bing", html: reply.text });
      // Checked before the hits are counted: a robot check usually holds no results and would
      // otherwise be reported as "empty".
      if (isBlocked) throw new EngineUnavailableError("anti-bot", `必应返回验证码页（captcha）：${url}`);
      return hitsOrFailure(hits, query);
    },
  };
}

const COOKIE_VISIT_TIMEOUT_MS = 5000;

export function createBaiduHtmlAdapter({ addresses, fetchEngine, readResultPage }: PublicPageNeeds): EngineAdapter {
  /** Whoever comes without this cookie is soon taken for a robot. */
  const fetchCookie = async (signal?: AbortSignal): Promise<string | undefined> => {
    // The cookie is a help, not a condition. If the visit fails or takes too long, the search goes
    // on without it.
    try {
      const options = { signal, timeoutMs: COOKIE_VISIT_TIMEOUT_MS };
      const { setCookie } = await fetchEngine(`${addresses.baidu}/`, {}, options);
      // Only the pair before the first ";" is sent back: "BAIDUID=abc; path=/" becomes
      // "BAIDUID=abc". The pattern wants the "=" right after the name and at least one character
      // of value.
      return setCookie.map((line) => line.split(";")[0]?.trim() ?? "").find((pair) => /^BAIDUID=./.test(pair));
    } catch {
      return undefined;
    }
  };
  // Holds the promise rather than its result, so searches that overlap on one adapter share a
  // single visit. A visit that brought no cookie is not repeated either.
  let visit: Promise<string | undefined> | undefined;

  return {
    id: "baidu",
    hosts: [hostOf(addresses.baidu)],
    async search(query, signal) {
      visit ??= fetchCookie(signal);
      const cookie = await visit;
      const url = `${addresses.baidu}/s?wd=${encodeURIComponent(query)}&rn=10`;
      const reply = await fetchEngine(url, { headers: cookie ? { cookie } : {} }, { signal });
      assertAnswered(reply, url);
      const { hits, isBlocked } = await readResultPage({ engine: "baidu", html: reply.text });
      // The check can show in the page itself or in the host where the request ended after
      // redirects; either one is enough.
      if (isBlocked || hostOf(reply.finalUrl) === hostOf(addresses.baiduSecurityCheck))
        throw new EngineUnavailableError("anti-bot", `百度返回安全验证页：${url}`);
      return hitsOrFailure(hits, query);
    },
  };
}

export function createDdgHtmlAdapter({ addresses, fetchEngine, readResultPage }: PublicPageNeeds): EngineAdapter {
  const endpoint = `${addresses.duckDuckGo}/html/`;
  return {
    id: "ddg",
    hosts: [hostOf(endpoint)],
    async search(query, signal) {
      const headers = { "content-type": "application/x-www-form-urlencoded" };
      // The query travels in the body of a form, so the address in error messages does not contain
      // it.
      const form = { method: "POST", headers, body: `q=${encodeURIComponent(query)}` };
      const reply = await fetchEngine(endpoint, form, { signal });
      assertAnswered(reply, endpoint);
      const { hits, isBlocked } = await readResultPage({ engine: "ddg", html: reply.text });
      if (isBlocked) throw new EngineUnavailableError("anti-bot", `DuckDuckGo 返回反爬拦截页：${endpoint}`);
      return hitsOrFailure(hits, query);
    },
  };
}
