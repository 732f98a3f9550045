/*
 * Checks which addresses research may reach, first for `assertPublicHttpUrl` with a table in place
 * of DNS, then for the rules of the hidden browser. The two lists of cases mirror each other: what
 * passes lies just outside the private ranges or is named in the allowlist, and what is refused
 * must give the right reason.
 */
import { expect, it } from "vitest";
import { createAllowedOrigins } from "./allowed-origins";
import { assertPublicHttpUrl } from "./public-address";

/**
 * One private address among public ones is enough to refuse "half.example".
 */
const HOSTS: Record<string, string[]> = {
  "books.example": ["93.184.216.34", "2606:2800::1"],
  "half.example": ["93.184.216.34", "10.0.0.7"],
  "empty.example": [],
};
/**
 * Throws for a name that is not in the table, which is how "gone.example" gets its failed lookup.
 */
async function resolveHost(host: string) {
  const found = HOSTS[host];
  if (!found) throw new Error(`no such host ${host}`);
  return found;
}

const PASSES: [address: string, allowlist?: string[]][] = [
  ["https://books.example/a"],
  ["http://172.15.255.255/"],
  ["http://172.32.0.1/"],
  ["https://[2606:2800::1]/"],
  ["https://[::ffff:93.184.216.34]/"],
  ["http://127.0.0.1:8000/x", ["127.0.0.1:8000"]],
  ["http://127.0.0.1:8000/x", [" 127.0.0.1 "]],
  ["http://[::1]:8000/", ["[::1]:8000"]],
  ["http://[::1]:8000/", ["::1"]],
  ["http://localhost:3000/", ["localhost"]],
  ["http://localhost:3000/", ["LOCALHOST:3000"]],
];
it.each(PASSES)("lets research reach %s with %j", async (address, allowlist) => {
  // A name that was looked up answers with the addresses found, all of them; literal addresses and
  // allowlisted hosts answer "any".
  const passed = address.includes("books") ? HOSTS["books.example"] : "any";
  expect(await assertPublicHttpUrl(address, allowlist, resolveHost)).toEqual(passed);
});

const REFUSED: [address: string, blockReason: string, said: string, allowlist?: string[]][] = [
  ["not an address", "invalid-url", "URL 格式非法：not an address"],
  ["ftp://books.example/", "scheme", "非 http/https 协议已拦截（ftp:）：ftp://books.example/"],
  ["http://127.0.0.1:8000/x", "private-ip", "目标 IP 127.0.0.1 是私网/环回/链路本地地址，已拦截"],
  ["http://127.0.0.1:8001/", "private-ip", "127.0.0.1", ["127.0.0.1:8000"]],
  ["http://0x7f.1/", "private-ip", "127.0.0.1"],
  ["http://169.254.169.254/", "private-ip", "169.254.169.254"],
  ["http://172.16.0.0/", "private-ip", "172.16.0.0"],
  ["http://172.31.255.255/", "private-ip", "172.31.255.255"],
  ["https://[::ffff:10.1.2.3]/", "private-ip", "::ffff:a01:203"],
  ["http://[::]/", "private-ip", "::"],
  ["http://[::1]:8000/", "private-ip", "::1"],
  ["http://[fe80::1]/", "private-ip", "fe80::1"],
  ["http://[fd00::1]/", "private-ip", "fd00::1"],
  ["http://half.example/", "private-ip", "域名 half.example 解析到私网地址 10.0.0.7，已拦截"],
  ["http://empty.example/", "dns-failed", "域名 empty.example DNS 解析结果为空（fail-closed 拦截）"],
  ["http://gone.example/", "dns-failed", "域名 gone.example DNS 解析失败（fail-closed 拦截）：no such host"],
  ["http://localhost/", "dns-failed", "localhost", ["localhost:3000"]],
];
it.each(REFUSED)("refuses %s as %s", async (address, blockReason, said, allowlist) => {
  await expect(assertPublicHttpUrl(address, allowlist, resolveHost)).rejects.toMatchObject({
    name: "SsrfBlockedError",
    url: address,
    blockReason,
    message: expect.stringContaining(said),
  });
});

it("keeps pages away from private addresses that the author has not configured", async () => {
  // The same array is filled further down, which works because the origins are read again at each
  // request.
  const configured: string[] = [];
  const { mayRequest, mayBrowse } = createAllowedOrigins(() => configured);
  expect(mayRequest("http://127.0.0.1:8888/search")).toBe(true);
  expect(mayRequest("https://books.example/a.png")).toBe(true);
  expect(mayRequest("data:text/plain,a")).toBe(true);
  expect(mayRequest("http://192.168.1.5/img.png")).toBe(false);
  for (const name of ["localhost", "LOCALHOST.", "a.localhost", "127.0.0.1"]) {
    expect(mayRequest(`http://${name}:8888/search`)).toBe(true);
    expect(mayRequest(`http://${name}:8889/`)).toBe(false);
  }
  // Merely ends in "localhost", without a dot before it, so it is an ordinary name.
  expect(mayRequest("https://mylocalhost/a.png")).toBe(true);
  configured.push("192.168.1.5");
  expect(mayRequest("http://192.168.1.5:81/img.png")).toBe(true);

  const router = "http://192.168.1.1/";
  expect(await mayBrowse({ url: router, kind: "frame", redirected: false })).toBe(false);
  expect(await mayBrowse({ url: router, kind: "page", redirected: true })).toBe(false);
  // Whoever opened the page has checked this one.
  expect(await mayBrowse({ url: router, kind: "page", redirected: false })).toBe(true);
});
