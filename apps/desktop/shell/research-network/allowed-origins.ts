import { isIP } from "node:net";
import { isPrivateAddress } from "./private-addresses";
import { allowlistMatchesOrigin, assertPublicHttpUrl, bareHost } from "./public-address";

/** The search instance that is looked for on this computer. */
export const LOCAL_SEARCH_ORIGIN = "127.0.0.1:8888";

/** What is known of a request before it is sent. */
export interface PlannedRequest {
  url: string;
  /** "page": what the hidden window itself is sent to. */
  kind: "page" | "frame" | "other";
  redirected: boolean;
  /** The address that the hidden window was told to load. */
  sentTo?: string;
}

export type AllowedOrigins = ReturnType<typeof createAllowedOrigins>;

/** Which private addresses research may reach: those of the services that the author configured, read anew each time. */
export function createAllowedOrigins(configuredOrigins: () => readonly string[]) {
  /** Judges the address alone, without asking for names, since it stands before every picture of every page. */
  const mayRequest = (address: string): boolean => {
    if (!URL.canParse(address)) return true;
    const url = new URL(address);
    const host = bareHost(url);
    const isThisComputer = /(?:^|\.)localhost\.?$/.test(host);
    const isPrivate = isThisComputer || (isIP(host) !== 0 && isPrivateAddress(host));
    if (!/^https?:$/.test(url.protocol) || !isPrivate) return true;
    const names = [url];
    if (isThisComputer) names.push(Object.assign(new URL(url), { hostname: "127.0.0.1" }));
    const allowed = [LOCAL_SEARCH_ORIGIN, ...configuredOrigins()];
    return names.some((name) => allowed.some((entry) => allowlistMatchesOrigin(entry, name)));
  };

  return {
    mayRequest,

    isConfigured: (address: string): boolean =>
      URL.canParse(address) && configuredOrigins().some((entry) => allowlistMatchesOrigin(entry, new URL(address))),

    /** For the hidden browser. Whoever opens a page has checked its address, but not where it redirects to. */
    async mayBrowse(
      { url, kind, redirected, sentTo = url }: PlannedRequest,
      onRefusedRedirect: (sentTo: string, refusal: unknown) => void = () => undefined,
    ): Promise<boolean> {
      if (kind !== "page") return mayRequest(url);
      if (!redirected) return true;
      return assertPublicHttpUrl(url, configuredOrigins()).then(
        () => true,
        (refusal: unknown) => {
          onRefusedRedirect(sentTo, refusal);
          return false;
        },
      );
    },
  };
}
