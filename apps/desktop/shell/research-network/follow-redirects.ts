/*
 * Walks a chain of redirects by hand, so that every address goes through the caller's `send`
 * before it is reached. Each round sends one hop, returns the response if it is no redirect, and
 * otherwise derives the next hop from the former one and the Location header. Cookies set on the
 * way live only as long as one walk.
 */
import { Headers, type Response } from "undici";
import { ResearchNetworkError } from "./research-errors";
import { createWalkCookies } from "./walk-cookies";

const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);
/** Meant for the server that was asked first, and for no other. */
const PERSONAL_HEADERS = ["authorization", "cookie"];

/**
 * A redirect that keeps the method hands the same `body` to `send` again, so it must be usable
 * more than once.
 */
export interface Hop<Body> {
  url: URL;
  method: string;
  headers: Headers;
  body?: Body;
}

/** Sends a request, and again to wherever it is redirected. `send` refuses addresses that must not be reached. */
export async function followRedirects<Body>(
  first: Hop<Body>,
  mostRedirects: number,
  send: (hop: Hop<Body>) => Promise<Response>,
): Promise<{ response: Response; url: URL }> {
  const cookies = createWalkCookies();
  let hop = first;
  for (let redirects = 0; ; redirects++) {
    const response = await send({ ...hop, headers: cookies.addTo(hop) });
    if (!REDIRECT_STATUSES.has(response.status)) return { response, url: hop.url };
    // An unread body would keep its connection occupied.
    await response.body?.cancel();
    cookies.keep(hop.url, response.headers.getSetCookie());
    const url = redirectTarget(hop.url, response);
    // With a limit of 3, up to four requests are sent, and a redirect in the fourth response
    // throws.
    if (redirects === mostRedirects) {
      const walk = `${first.url.href} → … → ${url.href}`;
      throw new ResearchNetworkError(
        `重定向超过 ${mostRedirects} 跳，已中止（疑似重定向循环）：${walk}`,
        "http-status",
      );
    }
    hop = nextHop(hop, url, response.status);
  }
}

function redirectTarget(from: URL, { status, headers }: Response): URL {
  const location = headers.get("location");
  if (!location) {
    throw new ResearchNetworkError(`重定向响应（HTTP ${status}）缺少 Location 头：${from.href}`, "http-status");
  }
  const target = URL.canParse(location, from.href) ? new URL(location, from) : undefined;
  if (target && /^https?:$/.test(target.protocol)) return target;
  throw new ResearchNetworkError(`重定向 Location 非法（${location}）：${from.href}`, "http-status");
}

function nextHop<Body>({ url: from, method, headers: sent, body }: Hop<Body>, url: URL, status: number): Hop<Body> {
  const headers = new Headers(sent);
  // Another scheme or port is another origin too. Later hops copy these headers, so what is
  // dropped here stays dropped even if the walk returns to the first server.
  if (url.origin !== from.origin) for (const name of PERSONAL_HEADERS) headers.delete(name);
  const becomesGet = status === 303 || ((status === 301 || status === 302) && method !== "GET" && method !== "HEAD");
  if (!becomesGet) return { url, method, headers, body };
  // These describe a body that is no longer sent.
  headers.delete("content-length");
  headers.delete("content-type");
  return { url, method: "GET", headers };
}
