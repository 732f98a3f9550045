import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ModelServer, startModelServer } from "../../../../tests/support/model-server";
import { classifyGenerationFailure } from "../failures/classify-failure";
import { ProtocolSchemaError } from "../failures/protocol-errors";
import { normalizeBaseUrl } from "./base-address";
import { getJson, postJson, postSse } from "./http-requests";
import { isRetryableProtocolError, withRetry } from "./retry";

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(() => server.close());

const credential = "sk-very-secret-1234";
const headers = { authorization: `Bearer ${credential}` };
const chat = () => ({ url: `${server.address}/v1/chat/completions`, headers });
const body = { model: "m", messages: [{ role: "user", content: "写" }] };

test("a refusal tells the provider's message, the status and the beginning of the body", async () => {
  server.script({ status: 400, message: "no such model" });
  await expect(postJson({ ...chat(), body })).rejects.toMatchObject({ status: 400, message: "no such model" });
  await expect(getJson({ url: `${server.address}/nowhere` })).rejects.toMatchObject({
    message: "Provider request failed with 404",
    bodyExcerpt: expect.stringContaining("No such endpoint"),
  });
});

const failureOf = (call: Promise<unknown>): Promise<unknown> =>
  call.then(
    () => undefined,
    (error) => error,
  );

test("no error text repeats the credential", async () => {
  server.script({ status: 401, message: `Incorrect API key provided: ${credential}` });
  const quoted = await failureOf(postJson({ ...chat(), body }));
  expect(quoted).toMatchObject({ status: 401, message: "Incorrect API key provided: ***" });
  expect(quoted).toHaveProperty("bodyExcerpt", expect.not.stringContaining(credential));

  const unsendable = await failureOf(postJson({ ...chat(), headers: { authorization: "Bearer sk-se\ncret" }, body }));
  expect(unsendable).toBeInstanceOf(ProtocolSchemaError);
  expect(String(unsendable)).not.toContain("cret");

  const address = await failureOf(postJson({ url: "https://author:cret@models.invalid/v1", body }));
  expect(address).toBeInstanceOf(ProtocolSchemaError);
  expect(String(address)).not.toContain("cret");
});

/** A provider that does not keep to the protocol. */
async function startDishonestServer(answer: RequestListener) {
  const other = createServer(answer).listen(0, "127.0.0.1");
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}`, close: () => other.close() };
}

test("a redirect is followed on the same server only: the key and the text go to no other", async () => {
  let target = "/v1/chat/completions";
  const relay = await startDishonestServer((request, response) => {
    if (request.url === "/old") response.writeHead(308, { location: target }).end();
    else request.pipe(response.writeHead(200));
  });
  const post = () => postJson({ url: `${relay.address}/old`, headers, body });
  expect(await post()).toEqual(body);

  target = `${server.address}/v1/chat/completions?key=1`;
  expect(await failureOf(post())).toMatchObject({
    status: 308,
    message: expect.stringContaining(`another server: ${server.address}/v1/chat/completions.`),
  });
  expect(server.requests).toEqual([]);
  target = "/old";
  await expect(post()).rejects.toThrow("Provider request failed with 308");
  relay.close();
});

test("an answer without end is not read without end", async () => {
  const part = Buffer.alloc(1024 * 1024, "a");
  const withoutEnd = function* () {
    for (;;) yield part;
  };
  const endless = await startDishonestServer((request, response) => {
    response.writeHead(request.url === "/refused" ? 500 : 200);
    pipeline(withoutEnd, response, () => undefined);
  });
  const url = endless.address;
  const tooLong = "longer than 64 MB";
  await expect(postJson({ url, body })).rejects.toThrow(tooLong);
  await expect(postSse({ url, body, onEvent: () => undefined })).rejects.toThrow(tooLong);
  await expect(postJson({ url: `${url}/refused`, body })).rejects.toThrow(
    "failed with 500 and an explanation of over 64 KB",
  );
  endless.close();
});

test("a reply that breaks off is a failed connection: it is asked for again, and another model may do better", async () => {
  const brokenOff = await startDishonestServer((_request, response) => {
    response.writeHead(200, { "content-type": "application/json" }).write('{"choices":');
    setTimeout(() => response.destroy(), 20);
  });
  const failure = await failureOf(postJson({ url: `${brokenOff.address}/v1/embeddings`, body }));
  brokenOff.close();
  expect(isRetryableProtocolError(failure)).toBe(true);
  expect(classifyGenerationFailure(failure)).toMatchObject({ kind: "network", eligible: true });
});

test("a reply that is no JSON reads as nothing", async () => {
  server.script({ raw: "<html>" });
  expect(await postJson({ ...chat(), body })).toBeUndefined();
});

test("a stream is decoded across broken characters and ends when the handler has enough", async () => {
  const events: string[] = [];
  const read = (lastEvent: string) =>
    postSse({
      ...chat(),
      body: { ...body, stream: true },
      onEvent: ({ data }) => {
        events.push(data);
        return data.includes(lastEvent) ? "stop" : undefined;
      },
    });
  server.script({ text: ["从前", "有座山"], bytesPerWrite: 1 });
  await read("[DONE]");
  expect(events.join()).toMatch(/从前.*有座山.*\[DONE\]/);

  events.length = 0;
  server.script({ text: ["从前", "有座山"], breakOff: { afterCharacters: 5, how: "stalled" } });
  await read("有座山");
  expect(events.at(-1)).toContain("有座山");
  await expect.poll(() => server.requests.at(-1)?.abandoned).toBe(true);
});

test("passing failures are tried once more, others and aborted calls are not", async () => {
  const post = (signal?: AbortSignal) =>
    withRetry(() => postJson({ ...chat(), body, signal }), { baseDelayMs: 5, signal });
  server.script({ status: 503 }, "山里有座庙");
  expect(JSON.stringify(await post())).toContain("山里有座庙");

  server.script({ connection: "reset" }, { status: 503, message: "second" });
  await expect(post()).rejects.toThrow("second");

  server.script({ status: 400 });
  await expect(post()).rejects.toMatchObject({ status: 400 });
  expect(server.requests).toHaveLength(5);

  const caller = new AbortController();
  server.script({ status: 503 });
  const call = withRetry(() => postJson({ ...chat(), body }), { baseDelayMs: 60_000, signal: caller.signal });
  await expect.poll(() => server.requests.length).toBe(6);
  caller.abort();
  await expect(call).rejects.toMatchObject({ name: "AbortError" });
  expect(server.requests).toHaveLength(6);
});

test.each([
  ["https://models.invalid/v1/", "https://models.invalid/v1"],
  ["https://models.invalid/api", "https://models.invalid/api/v1"],
  ["https://models.invalid/V1", "https://models.invalid/V1/v1"],
  ["https://models.invalid/api/paas/v4", "https://models.invalid/api/paas/v4"],
  ["https://models.invalid/v1beta/openai/", "https://models.invalid/v1beta/openai"],
  ["https://models.invalid/openai", "https://models.invalid/openai/v1"],
  [" https://models.invalid/v1/chat/completions", "https://models.invalid/v1"],
  ["https://models.invalid/api/messages", "https://models.invalid/api"],
])("requests to %s go below %s", (base, address) => {
  expect(normalizeBaseUrl(base)).toBe(address);
});
