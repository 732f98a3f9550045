import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { getJson } from "./http-requests";

// Made for this test and used nowhere else: what an author's own server at home shows.
const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgrnIGc6WgIshUTB0k
PnHtRyz/TPOen8IJXW1Hd5hy0VqhRANCAAQkD9OXNZ9PKF2ELqiE7P7vHK5xi5SH
Y5y07F8qv7orrNcvov5uwPCEQx466eIfTWv4u143a+rbVqPeKuvb0WjY
-----END PRIVATE KEY-----`;
const cert = `-----BEGIN CERTIFICATE-----
MIIBfzCCASWgAwIBAgIUU+fFUj9EeykTIgo4j6xQ74usOQIwCgYIKoZIzj0EAwIw
FDESMBAGA1UEAwwJbG9jYWxob3N0MCAXDTI2MTIzMDA0NTgzOFoYDzIxMjYxMjA2
MDQ1ODM4WjAUMRIwEAYDVQQDDAlsb2NhbGhvc3QwWTATBgcqhkjOPQIBBggqhkjO
PQMBBwNCAAQkD9OXNZ9PKF2ELqiE7P7vHK5xi5SHY5y07F8qv7orrNcvov5uwPCE
Qx466eIfTWv4u143a+rbVqPeKuvb0WjYo1MwUTAdBgNVHQ4EFgQU3TVCW2aehMcO
9OPY2gEn+fz9QbYwHwYDVR0jBBgwFoAU3TVCW2aehMcO9OPY2gEn+fz9QbYwDwYD
VR0TAQH/BAUwAwEB/zAKBggqhkjOPQQDAgNIADBFAiANRhMbgHI+d1Jediq/HAf9
yTmAKczF/Wrn3F3GIAIayQIhAK3cmdqgrbUpdh1mbder5RDAdsDBV41VM1d4jxoN
kKrR
-----END CERTIFICATE-----`;

const server = createServer({ key, cert }, (_request, response) => response.end('{"data":[]}'));
beforeAll(() => new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening)));
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test("only a key with `verifySsl` reaches a server whose certificate nobody vouches for", async () => {
  const url = `https://localhost:${(server.address() as AddressInfo).port}/v1/models`;
  const ask = (verifySsl?: boolean) => getJson({ url, connection: { verifySsl } });
  expect(await ask(true)).toEqual({ data: [] });
  await expect(ask()).rejects.toThrow("fetch failed");
  await expect(ask(false)).rejects.toThrow("fetch failed");
});
