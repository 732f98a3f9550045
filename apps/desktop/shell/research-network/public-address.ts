import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { errorMessage } from "@tessary/shared-contracts";
import { isPrivateAddress } from "./private-addresses";
import { SsrfBlockedError } from "./research-errors";

/** The addresses of a host that passed, so that the request goes to no other; "any" where none had to be looked up. */
export type PassedAddresses = readonly string[] | "any";

export type ResolveHost = (host: string) => Promise<readonly string[]>;

const defaultDnsLookup: ResolveHost = async (host) =>
  (await lookup(host, { all: true, verbatim: true })).map(({ address }) => address);

/** The host without the brackets of an IPv6 address. */
export const bareHost = ({ hostname }: URL): string => hostname.replace(/^\[|\]$/g, "").toLowerCase();

/** The host, with the port where the address names one that is not its scheme's own. */
export const urlOrigin = (url: URL): string => (url.port ? url.host.toLowerCase() : bareHost(url));

/** An entry without a port allows all ports of its host. */
export function allowlistMatchesOrigin(entry: string, url: URL): boolean {
  const allowed = entry.trim().toLowerCase();
  return allowed === urlOrigin(url) || allowed === bareHost(url);
}

/**
 * Fails with an `SsrfBlockedError` for an address that leads into a private network, or that nobody can tell where it
 * leads. What the author has configured is on the list, and passes wherever it lies.
 */
export async function assertPublicHttpUrl(
  address: string,
  allowlist: readonly string[] = [],
  resolveHost: ResolveHost = defaultDnsLookup,
): Promise<PassedAddresses> {
  if (!URL.canParse(address)) throw new SsrfBlockedError(`URL 格式非法：${address}`, address, "invalid-url");
  const url = new URL(address);
  if (url.protocol !== "http:" && url.protocol !== "https:")
    throw new SsrfBlockedError(`非 http/https 协议已拦截（${url.protocol}）：${address}`, address, "scheme");
  if (allowlist.some((entry) => allowlistMatchesOrigin(entry, url))) return "any";

  const host = bareHost(url);
  if (isIP(host)) {
    if (!isPrivateAddress(host)) return "any";
    throw new SsrfBlockedError(`目标 IP ${host} 是私网/环回/链路本地地址，已拦截：${address}`, address, "private-ip");
  }
  const found = await resolveHost(host).catch((error: unknown) => {
    const problem = `域名 ${host} DNS 解析失败（fail-closed 拦截）：${errorMessage(error)}`;
    throw new SsrfBlockedError(problem, address, "dns-failed");
  });
  if (found.length === 0)
    throw new SsrfBlockedError(`域名 ${host} DNS 解析结果为空（fail-closed 拦截）：${address}`, address, "dns-failed");
  const hidden = found.find(isPrivateAddress);
  if (hidden !== undefined)
    throw new SsrfBlockedError(`域名 ${host} 解析到私网地址 ${hidden}，已拦截：${address}`, address, "private-ip");
  return found;
}
