import type { ReadableStream } from "node:stream/web";
import { errorMessage } from "@tessary/shared-contracts";
import { fetch, Headers, type RequestInit } from "undici";
import type { AllowedOrigins } from "./allowed-origins";
import type { createConnections } from "./connections";
import { followRedirects, type Hop } from "./follow-redirects";
import type { PassedAddresses } from "./public-address";
import { ResearchNetworkError, SsrfBlockedError } from "./research-errors";

export const RESEARCH_UA = "Tessary/1.0 (writing-research)";
export const DEFAULT_RESEARCH_TIMEOUT_MS = 10_000;
const NET_FETCH_MAX_REDIRECTS = 5;
/** As browsers do it. */
const UNGUARDED_MAX_REDIRECTS = 20;

export interface ResearchRequest {
  method?: string;
  headers?: Record<string, string>;
  /** A form must be the `FormData` of "undici". */
  body?: RequestInit["body"];
}

export interface ResearchFetchOptions {
  /** Until the answer begins, and then for each silence within it. 0 waits without end. */
  timeoutMs?: number;
  signal?: AbortSignal;
  ua?: string;
  /** Asked before each address, the first and those of redirects. It fails to refuse one. */
  guard?: (url: string) => Promise<PassedAddresses>;
}

export interface ResearchResponse {
  status: number;
  /** Whether the status is one of success. */
  ok: boolean;
  headers: Headers;
  /** Where the redirects led. */
  url: string;
  /** To be read once, or given up with `discard`. Fails as `netFetch` does. */
  body: AsyncIterable<Uint8Array>;
  discard(): void;
}

export type NetFetch = (
  url: string,
  request?: ResearchRequest,
  options?: ResearchFetchOptions,
) => Promise<ResearchResponse>;

export interface ResearchFetchNeeds {
  connections: Pick<ReturnType<typeof createConnections>, "connectionFor">;
  allowedOrigins: Pick<AllowedOrigins, "mayRequest">;
}

/** The one way in which research asks for anything outside the hidden browser. */
export function createNetFetch({ connections, allowedOrigins }: ResearchFetchNeeds): NetFetch {
  return async (given, { method = "GET", headers: givenHeaders, body } = {}, options = {}) => {
    const { address, authorization } = takeCredentials(given);
    const { signal: callerSignal, ua = RESEARCH_UA, guard } = options;
    if (callerSignal?.aborted) throw new ResearchNetworkError(`请求在发出前已被取消：${address}`, "abort");
    const watch = watchRequest(address, options);

    const send = async ({ url, ...request }: Hop<RequestInit["body"]>) => {
      const addresses = (await guard?.(url.href)) ?? "any";
      if (!allowedOrigins.mayRequest(url.href))
        throw new SsrfBlockedError(`私网地址不在已配置的服务之列，已拦截：${url.href}`, url.href, "private-ip");
      const dispatcher = connections.connectionFor(url, addresses);
      return fetch(url, { ...request, dispatcher, redirect: "manual", signal: watch.signal });
    };

    const { response, url } = await watch.within(async () => {
      const headers = new Headers(givenHeaders);
      if (!headers.has("user-agent")) headers.set("user-agent", ua);
      if (authorization && !headers.has("authorization")) headers.set("authorization", authorization);
      const first = { url: new URL(address), method, headers, body };
      return followRedirects(first, guard ? NET_FETCH_MAX_REDIRECTS : UNGUARDED_MAX_REDIRECTS, send);
    });
    const { status, ok, headers } = response;
    return { status, ok, headers, url: url.href, body: readWatched(response.body, watch), discard: watch.end };
  };
}

/**
 * The author's own services may ask for a name and password, which stand in their address. They travel as a header:
 * failures name the address, in the log and in conversations.
 */
function takeCredentials(given: string): { address: string; authorization?: string } {
  const url = URL.canParse(given) ? new URL(given) : undefined;
  if (!url?.username && !url?.password) return { address: given };
  const credentials = `${decodeURIComponent(url.username)}:${decodeURIComponent(url.password)}`;
  url.username = "";
  url.password = "";
  return { address: url.href, authorization: `Basic ${Buffer.from(credentials).toString("base64")}` };
}

type RequestWatch = ReturnType<typeof watchRequest>;

/** Ends a request when its caller stops, or when one step of it takes too long. */
function watchRequest(
  address: string,
  { timeoutMs = DEFAULT_RESEARCH_TIMEOUT_MS, signal: callerSignal }: ResearchFetchOptions,
) {
  const controller = new AbortController();
  const signal = callerSignal ? AbortSignal.any([controller.signal, callerSignal]) : controller.signal;
  let isLate = false;

  const explain = (error: unknown): ResearchNetworkError => {
    if (error instanceof ResearchNetworkError) return error;
    // Causes stand behind a message wherever it is shown, so that only one which it names already is kept.
    if (isLate) return new ResearchNetworkError(`请求超时（${timeoutMs}ms）：${address}`, "timeout");
    if (callerSignal?.aborted) return new ResearchNetworkError(`请求已取消：${address}`, "abort");
    const cause = failureCause(error);
    return new ResearchNetworkError(`网络请求失败：${address}（${failureText(cause)}）`, "network", cause);
  };

  return {
    signal,
    end: () => controller.abort(),

    async within<Result>(step: () => Promise<Result>): Promise<Result> {
      const late = () => {
        isLate = true;
        controller.abort();
      };
      const timer = timeoutMs > 0 ? setTimeout(late, timeoutMs) : undefined;
      let stopWaiting: (() => void) | undefined;
      // A step may wait for something that no signal ends, such as the lookup of a name.
      const ended = new Promise<never>((_, reject) => {
        stopWaiting = () => reject(signal.reason);
        signal.addEventListener("abort", stopWaiting);
      });
      try {
        return await Promise.race([step(), ended]);
      } catch (error) {
        const explained = explain(error);
        controller.abort();
        throw explained;
      } finally {
        clearTimeout(timer);
        if (stopWaiting) signal.removeEventListener("abort", stopWaiting);
      }
    },
  };
}

async function* readWatched(
  stream: ReadableStream<Uint8Array> | null,
  watch: RequestWatch,
): AsyncGenerator<Uint8Array> {
  if (!stream) return;
  const reader = stream.getReader();
  try {
    for (;;) {
      const { done, value } = await watch.within(() => reader.read());
      if (done) return;
      yield value;
    }
  } finally {
    watch.end();
  }
}

/** The client only says "fetch failed", and keeps the reason as the cause. */
const failureCause = (error: unknown): unknown => (error instanceof TypeError ? (error.cause ?? error) : error);

function failureText(cause: unknown): string {
  const text = errorMessage(cause);
  return text || (cause instanceof Error && "code" in cause ? String(cause.code) : "unknown");
}
