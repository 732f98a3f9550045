import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import { errorMessage } from "@tessary/shared-contracts";
import { afterEach, expect, it, vi } from "vitest";
import { createAllowedOrigins } from "./allowed-origins";
import { readBodyWithCap, readTextWithCap } from "./capped-body";
import { createConnections, type ProxySetting } from "./connections";
import { assertPublicHttpUrl } from "./public-address";
import { createNetFetch } from "./research-fetch";

type Answer = (request: IncomingMessage, response: ServerResponse) => void;
const ends: (() => void)[] = [];
afterEach(() => {
  for (const end of ends.splice(0)) end();
});

/** A server on this computer that remembers what it was asked. */
async function serve(answers: Record<string, Answer>) {
  const heard: { method?: string; path?: string; headers: IncomingMessage["headers"]; body: string }[] = [];
  const server = createServer(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    heard.push({ method: request.method, path: request.url, headers: request.headers, body });
    const answer = answers[(request.url ?? "").replace(/\?.*/, "")];
    if (answer) answer(request, response);
    else response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  ends.push(() => {
    server.close();
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  return { port, origin: `http://127.0.0.1:${port}`, heard, server };
}

const redirectTo =
  (status: number, location: string, headers = {}): Answer =>
  (_, response) =>
    response.writeHead(status, { location, ...headers }).end();
const say =
  (text: string): Answer =>
  (_, response) =>
    response.end(text);

async function prepare(configured: string[] = ["127.0.0.1"], proxy: ProxySetting = "direct") {
  const connections = createConnections({ info: () => undefined });
  await connections.setProxy(proxy);
  return createNetFetch({ connections, allowedOrigins: createAllowedOrigins(() => configured) });
}

it("follows redirects as browsers do, and tells where they led", async () => {
  const other = await serve({ "/end": say("到了") });
  const { origin, heard } = await serve({
    "/302": redirectTo(302, "/end"),
    "/303": redirectTo(303, "/end"),
    "/307": redirectTo(307, "/end"),
    "/away": redirectTo(307, `${other.origin}/end`),
    "/end": say("到了"),
  });
  const netFetch = await prepare();
  const headers = { "Content-Type": "text/plain", Authorization: "Bearer secret" };
  for (const path of ["/302", "/307"]) {
    const response = await netFetch(origin + path, { method: "POST", headers, body: "灯" });
    expect(response).toMatchObject({ ok: true, status: 200, url: `${origin}/end` });
    expect(await readTextWithCap(response, 100)).toBe("到了");
  }
  (await netFetch(`${origin}/303`, { method: "HEAD" })).discard();
  expect(heard.map(({ method, path, body }) => `${method} ${path} ${body}`)).toEqual([
    "POST /302 灯",
    "GET /end ",
    "POST /307 灯",
    "POST /end 灯",
    "HEAD /303 ",
    "GET /end ",
  ]);
  expect(heard[1]?.headers).not.toHaveProperty("content-type");
  expect(heard[1]?.headers).toMatchObject({
    authorization: "Bearer secret",
    "user-agent": "Tessary/1.0 (writing-research)",
  });

  await netFetch(`${origin}/away`, { headers: { ...headers, "User-Agent": "own" } });
  expect(other.heard[0]?.headers).toMatchObject({ "user-agent": "own" });
  expect(other.heard[0]?.headers).not.toHaveProperty("authorization");
});

it("signs in with the name and password of an address, and tells them to nobody else", async () => {
  const { port, heard, server } = await serve({});
  const netFetch = await prepare();
  const address = `http://lin:p%40ss@127.0.0.1:${port}/search`;
  const { url } = await netFetch(address);
  expect(url).toBe(`http://127.0.0.1:${port}/search`);
  expect(heard[0]?.headers.authorization).toBe(`Basic ${btoa("lin:p@ss")}`);
  server.close();
  server.closeAllConnections();
  const refused = await netFetch(address).catch((error: unknown) => error);
  expect(errorMessage(refused)).toContain(`网络请求失败：http://127.0.0.1:${port}/search`);
  expect(errorMessage(refused)).not.toContain("ss@");
});

it("asks the guard before each hop, and stops after five", async () => {
  const secret = await serve({ "/": say("secret") });
  const { origin, port } = await serve({
    "/5": (request, response) => {
      const left = Number(request.url?.split("?")[1]);
      if (left === 0) response.end("完");
      else redirectTo(302, `/5?${left - 1}`)(request, response);
    },
    "/in": redirectTo(302, secret.origin),
    "/nowhere": (_, response) => response.writeHead(302).end(),
    "/file": redirectTo(302, "file:///etc/hosts"),
  });
  const netFetch = await prepare();
  const guard = (url: string) => assertPublicHttpUrl(url, [`127.0.0.1:${port}`]);
  expect(await readTextWithCap(await netFetch(`${origin}/5?5`, {}, { guard }), 10)).toBe("完");
  expect((await netFetch(`${origin}/5?6`)).ok).toBe(true);
  const failures = [
    ["/5?6", "http-status", `重定向超过 5 跳，已中止（疑似重定向循环）：${origin}/5?6 → … → ${origin}/5?0`],
    ["/in", "network", "私网/环回/链路本地地址，已拦截"],
    ["/nowhere", "http-status", `重定向响应（HTTP 302）缺少 Location 头：${origin}/nowhere`],
    ["/file", "http-status", "重定向 Location 非法（file:///etc/hosts）"],
  ];
  for (const [path, reason, said] of failures)
    await expect(netFetch(origin + path, {}, { guard })).rejects.toMatchObject({
      reason,
      message: expect.stringContaining(said as string),
    });
  // Without a guard of the caller's, the list of configured services still holds.
  const strict = await prepare([`127.0.0.1:${port}`]);
  await expect(strict(`${origin}/in`)).rejects.toMatchObject({ cause: { blockReason: "private-ip" } });
  expect(secret.heard).toEqual([]);
});

it("takes cookies along on the way, to the hosts they belong to", async () => {
  const { origin, heard } = await serve({
    "/": (request, response) => {
      if (request.headers.cookie?.includes("seen=1")) response.end("进来了");
      else redirectTo(302, "/", { "set-cookie": ["seen=1; Path=/; HttpOnly", "far=1; Domain=com"] })(request, response);
    },
  });
  const netFetch = await prepare();
  expect(await readTextWithCap(await netFetch(origin, { headers: { cookie: "own=2" } }), 99)).toBe("进来了");
  expect(heard.map(({ headers }) => headers.cookie)).toEqual(["own=2", "own=2; seen=1"]);
  await netFetch(origin);
  expect(heard[2]?.headers.cookie).toBeUndefined();
});

it("connects to the addresses that passed, whatever the name means by then", async () => {
  const { port, heard } = await serve({ "/": say("甲") });
  const netFetch = await prepare();
  const guard = async () => ["127.0.0.1"];
  // No resolver knows this name.
  const response = await netFetch(`http://books.invalid:${port}/`, {}, { guard });
  expect(await readTextWithCap(response, 10)).toBe("甲");
  expect(heard[0]?.headers.host).toBe(`books.invalid:${port}`);
});

it("ends when the caller stops or the server falls silent, also in the middle of a page", async () => {
  const { origin, heard } = await serve({
    "/silent": () => undefined,
    "/half": (_, response) => void response.write("半页"),
    "/slow": (_, response) => {
      let left = 6;
      const timer = setInterval(() => {
        if (left-- > 0) response.write("慢");
        else {
          clearInterval(timer);
          response.end();
        }
      }, 100);
    },
  });
  const netFetch = await prepare();
  const late = { reason: "timeout", message: `请求超时（300ms）：${origin}/half` };
  const silence = await netFetch(`${origin}/silent`, {}, { timeoutMs: 300 }).catch((error: unknown) => error);
  // As the author reads it.
  expect(errorMessage(silence)).toBe(`请求超时（300ms）：${origin}/silent`);
  const half = await netFetch(`${origin}/half`, {}, { timeoutMs: 300 });
  await expect(readBodyWithCap(half, 1000)).rejects.toMatchObject(late);
  const slow = await netFetch(`${origin}/slow`, {}, { timeoutMs: 300 });
  expect(await readTextWithCap(slow, 1000)).toBe("慢".repeat(6));

  const stop = new AbortController();
  const stopped = netFetch(`${origin}/half`, {}, { signal: stop.signal }).then((response) =>
    readBodyWithCap(response, 1000),
  );
  const waiting = netFetch(`${origin}/silent`, {}, { signal: stop.signal, timeoutMs: 0 });
  const settled = Promise.allSettled([stopped, waiting]);
  await vi.waitFor(() => expect(heard.length).toBe(5));
  stop.abort();
  expect(await settled).toMatchObject([
    { reason: { reason: "abort", message: `请求已取消：${origin}/half` } },
    { reason: { reason: "abort" } },
  ]);
  await expect(netFetch(origin, {}, { signal: stop.signal })).rejects.toThrow(`请求在发出前已被取消：${origin}`);
  expect(heard.length).toBe(5);

  const port = await serve({}).then(({ port, server }) => new Promise((resolve) => server.close(() => resolve(port))));
  const refused = await netFetch(`http://127.0.0.1:${port}/`).catch((error: unknown) => error);
  expect(refused).toMatchObject({ reason: "network" });
  expect(errorMessage(refused)).toMatch(/^网络请求失败：[^ ]+（connect ECONNREFUSED [\d.:]+）$/);
});

it("reads a body of at most the given size", async () => {
  const { origin } = await serve({
    "/declared": say("12345"),
    "/streamed": (_, response) => {
      response.write("123");
      response.end("45");
    },
  });
  const netFetch = await prepare();
  const read = async (path: string, cap: number) => readTextWithCap(await netFetch(origin + path), cap, "书");
  expect([await read("/declared", 5), await read("/streamed", 5)]).toEqual(["12345", "12345"]);
  await expect(read("/declared", 4)).rejects.toThrow("响应体过大（Content-Length 5 字节，超过 4 上限）：书");
  await expect(read("/streamed", 4)).rejects.toThrow("响应体超过 4 字节上限，已中止下载：书");
});

it("goes through the author's proxy, except to this computer and to the hosts they named", async () => {
  const direct = await serve({ "/": say("直连") });
  const proxied: string[] = [];
  const proxy = await serve({});
  proxy.server.on("connect", (request: IncomingMessage, client: Socket) => {
    proxied.push(request.url ?? "");
    const target = connect(direct.port, "127.0.0.1", () => {
      client.write("HTTP/1.1 200 OK\r\n\r\n");
      target.pipe(client).pipe(target);
    });
    target.on("error", () => client.destroy());
    client.on("error", () => target.destroy());
  });
  proxy.server.prependListener("request", (request: IncomingMessage) => void proxied.push(request.url ?? ""));
  const bypass = "localhost,127.0.0.1,::1,*.inside.invalid";
  const netFetch = await prepare([], { server: `127.0.0.1:${proxy.port}`, bypass });

  (await netFetch("http://books.invalid/")).discard();
  expect(proxied).toEqual([expect.stringContaining("books.invalid")]);
  const configured = await prepare(["127.0.0.1"], { server: `127.0.0.1:${proxy.port}`, bypass });
  expect(await readTextWithCap(await configured(direct.origin), 10)).toBe("直连");
  await expect(netFetch("http://a.inside.invalid/")).rejects.toMatchObject({ reason: "network" });
  expect(proxied.length).toBe(1);
});
