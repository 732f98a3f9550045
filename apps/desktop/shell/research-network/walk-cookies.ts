import { Headers } from "undici";
import { bareHost } from "./public-address";

interface WalkCookie {
  name: string;
  value: string;
  /** The host that set it, or the domain for whose hosts it was set. */
  domain: string;
  forSubdomains: boolean;
  onlySecure: boolean;
}

/** Cookies that are set on the way, for the rest of the way: some pages set one and redirect to themselves until it comes. */
export function createWalkCookies() {
  const cookies = new Map<string, WalkCookie>();
  return {
    keep(url: URL, setCookies: readonly string[]): void {
      for (const line of setCookies) {
        const cookie = readCookie(line, bareHost(url));
        if (cookie) cookies.set(`${cookie.name}\n${cookie.domain}`, cookie);
      }
    },

    /** The headers of a request with the cookies that belong to its address. */
    addTo({ url, headers: given }: { url: URL; headers: Headers }): Headers {
      const headers = new Headers(given);
      const host = bareHost(url);
      const pairs = [...cookies.values()]
        .filter(({ domain, forSubdomains, onlySecure }) => {
          const isItsHost = host === domain || (forSubdomains && host.endsWith(`.${domain}`));
          return isItsHost && (!onlySecure || url.protocol === "https:");
        })
        .map(({ name, value }) => `${name}=${value}`);
      const own = headers.get("cookie");
      if (pairs.length > 0) headers.set("cookie", [...(own ? [own] : []), ...pairs].join("; "));
      return headers;
    },
  };
}

function readCookie(line: string, host: string): WalkCookie | undefined {
  const [pair = "", ...attributes] = line.split(";").map((part) => part.trim());
  const equals = pair.indexOf("=");
  if (equals < 1) return undefined;
  const named = attributes.find((attribute) => /^domain=/i.test(attribute));
  const domain = named?.slice("domain=".length).replace(/^\./, "").toLowerCase();
  // A host sets cookies for itself and for the domain that it belongs to, never for a whole ending such as "com".
  if (domain && domain !== host && !(domain.includes(".") && host.endsWith(`.${domain}`))) return undefined;
  return {
    name: pair.slice(0, equals),
    value: pair.slice(equals + 1),
    domain: domain || host,
    forSubdomains: Boolean(domain),
    onlySecure: attributes.some((attribute) => /^secure$/i.test(attribute)),
  };
}
