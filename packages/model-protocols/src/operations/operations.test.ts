/*
 * Runs the embedding, rerank, model list and image operations against a test model server and
 * checks both ends: what the operation returns and which request the server recorded. Every test
 * starts with a new server, where scriptFor sets the reply to a coming call; calls without a
 * script get the server's own answer. Usage records go into one shared array, so tests can also
 * check what was metered. Recorded requests are read by position, so the order of calls inside a
 * test matters.
 */
import { imageGenerationRequestSchema, type ResolvedModel } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { type ModelServer, startModelServer } from "../../../../tests/support/model-server";
import { type GenerationCallRecord, setGenerationUsageSink } from "../metering/usage-sink";
import { generateEmbeddings } from "./generate-embeddings";
import { generateImage } from "./generate-image";
import { listModels } from "./list-models";
import { rerank } from "./rerank";

let server: ModelServer;
let model: ResolvedModel;
const ledger: GenerationCallRecord[] = [];
beforeEach(async () => {
  server = await startModelServer({ dimensions: 4, models: ["writer-large", "bge-m3"] });
  model = {
    keyId: "k1",
    modelId: "m1",
    protocol: "openai-compatible",
    baseUrl: server.address,
    apiKey: "secret",
    capability: "text",
  };
  // Emptied in place, since the sink below and the assertions all hold this same array.
  ledger.length = 0;
  setGenerationUsageSink((record) => ledger.push(record));
});
afterEach(() => {
  setGenerationUsageSink();
  // Vitest waits for a promise that a hook returns, so what close gives back is handed on to it.
  return server.close();
});
/**
 * A scripted reply whose body is given as text, for shapes that a provider may send and the
 * server's own answers do not show.
 */
const json = (value: unknown) => ({ raw: JSON.stringify(value) });

test("embeddings come one for each text and are accounted for", async () => {
  const { embeddings, usage } = await generateEmbeddings(model, { input: ["从前", "有座山"] }, { taskType: "chunks" });
  expect(embeddings.map((vector) => vector.length)).toEqual([4, 4]);
  expect(server.requests[0]?.path).toBe("/v1/embeddings");
  // An array in toMatchObject must also match in length, so this proves that the call left exactly
  // one record.
  expect(ledger).toMatchObject([{ taskType: "chunks", success: true, inputTokens: usage?.promptTokens }]);

  // The second entry has no embedding. It must become an empty vector in its own place, or later
  // vectors would stand under the wrong texts.
  server.scriptFor("embeddings", json({ data: [{ embedding: [1, 2] }, {}] }));
  expect(await generateEmbeddings(model, { input: ["a", "b"] })).toEqual({ model: "m1", embeddings: [[1, 2], []] });
});

test("the author's header replaces the built-in one, however it is written", async () => {
  await generateEmbeddings({ ...model, customHeaders: { Authorization: "Token own" } }, { input: ["a"] });
  // An exact match: it fails if the bearer value made from apiKey is sent instead of this one or
  // together with it.
  expect(server.requests[0]?.headers.authorization).toBe("Token own");
});

describe("rerank", () => {
  const documents = ["林晚进城", "天气", "林晚回乡"];

  test("puts every score under its own document", async () => {
    const { scores } = await rerank(model, { query: "林晚进城", documents });
    // The query is the same text as the first document, so the highest score has to stand at
    // position 0.
    expect(scores.indexOf(Math.max(...scores))).toBe(0);
    // The request sets no top_n, so the key must be absent from the body, not sent with an empty
    // value.
    expect(server.requests[0]?.body).not.toHaveProperty("top_n");
  });

  // The first reply is sorted by score: 0.9 goes to document 2, 0.4 to document 0, and document 1,
  // which is not named, keeps 0. In the second, entries without an index count by position; index
  // 7 lies outside the three documents, so 0.3 falls back to position 2, and the fourth entry has
  // no document left and is dropped. A reply without any list gives zeros.
  test.each([
    [
      {
        results: [
          { index: 2, relevance_score: 0.9 },
          { index: 0, relevance_score: 0.4 },
        ],
      },
      [0.4, 0, 0.9],
    ],
    [{ data: [{ score: 0.1 }, { score: 0.2 }, { index: 7, score: 0.3 }, { score: 0.4 }] }, [0.1, 0.2, 0.3]],
    [{}, [0, 0, 0]],
  ])("reads %j", async (reply, scores) => {
    server.scriptFor("rerank", json(reply));
    expect((await rerank(model, { query: "林晚", documents })).scores).toEqual(scores);
  });

  test("says when no score could be read", async () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    // The entry names a document, but "points" is not a field that is read as a score. One entry
    // and only zeros is what sets off the warning.
    server.scriptFor("rerank", json({ results: [{ index: 0, points: 3 }] }));
    await rerank(model, { query: "林晚", documents });
    expect(warn).toHaveBeenCalledWith(expect.stringContaining("all scores are 0"), { model: "m1", entries: 1 });
  });
});

describe("the model list", () => {
  test("tells what each model is for", async () => {
    // The entries with an empty id and with none must not show up in the list.
    server.scriptFor("models", json({ data: [{ id: "bge-m3" }, { id: "" }, {}, { id: "writer-large" }] }));
    expect(await listModels({ protocol: "anthropic-compatible", baseUrl: server.address, apiKey: "secret" })).toEqual([
      { id: "bge-m3", capability: "embedding", alias: "BGE m3" },
      { id: "writer-large", capability: "text", alias: "writer-large" },
    ]);
    expect(server.requests[0]?.headers).toMatchObject({ "x-api-key": "secret", "anthropic-version": "2023-06-01" });
  });

  test("is looked for at the root when an Anthropic endpoint has none", async () => {
    const baseUrl = `${server.address}/Anthropic/`;
    // The script covers one request only: the second one gets the server's own list, which holds
    // the two models named in beforeEach.
    server.scriptFor("models", { status: 404 });
    expect(await listModels({ protocol: "anthropic-compatible", baseUrl, apiKey: "secret" })).toHaveLength(2);
    expect(server.requests.map(({ path }) => path)).toEqual(["/Anthropic/v1/models", "/models"]);
    // The request at the root carries the key as a bearer token, also for an Anthropic endpoint.
    expect(server.requests[1]?.headers.authorization).toBe("Bearer secret");

    // With the other protocol the same 404 is final. The count goes from two requests to three, so
    // no second address was tried.
    server.scriptFor("models", { status: 404 });
    await expect(listModels({ protocol: "openai-compatible", baseUrl, apiKey: "secret" })).rejects.toThrow();
    expect(server.requests).toHaveLength(3);
  });
});

describe("images", () => {
  // The bytes are just the word "picture", so the form test can read the upload back as text.
  const picture = { b64Json: Buffer.from("picture").toString("base64"), mimeType: "image/png" };

  test("are painted from a prompt", async () => {
    const { images } = await generateImage(model, { model: "m1", prompt: "山", n: 3 });
    expect(images).toHaveLength(3);
    // Compares the whole body, so a field that nobody asked for would fail here too.
    expect(server.requests[0]?.body).toEqual({ model: "m1", prompt: "山", n: 3, response_format: "b64_json" });
    expect(ledger).toMatchObject([{ imageCount: 3, success: true }]);
  });

  test("are painted as the page asks", async () => {
    const asked = { outputFormat: "webp", outputCompression: 80, moderation: "low", user: "author" };
    // Goes through the shared schema first, as the options are written in camel case there and
    // have to leave in snake case.
    await generateImage(model, imageGenerationRequestSchema.parse({ model: "m1", prompt: "山", ...asked }));
    const sent = { output_format: "webp", output_compression: 80, moderation: "low", user: "author" };
    expect(server.requests[0]?.body).toMatchObject(sent);
  });

  test("are painted by models that cannot be told how to send them", async () => {
    // The refusal names response_format, and the second request must be the same one without that
    // field.
    server.scriptFor("images", { status: 400, message: "Unknown parameter: 'response_format'." });
    expect((await generateImage(model, { model: "m1", prompt: "山" })).images).toHaveLength(1);
    expect(server.requests[1]?.body).toEqual({ model: "m1", prompt: "山", n: 1 });
    // Two requests were sent, yet only one record may be left, and it counts as a success.
    expect(ledger).toMatchObject([{ imageCount: 1, success: true }]);
  });

  test("are edited through a form", async () => {
    await generateImage(model, { model: "m1", prompt: "山", n: 2, image: picture });
    const form = server.requests[0]?.form;
    // The list fixes the order of the fields as well, and shows that response_format is not sent
    // with an edit.
    expect([...(form?.keys() ?? [])]).toEqual(["model", "prompt", "image", "n"]);
    const image = form?.get("image") as File;
    expect([image.name, image.type, await image.text()]).toEqual(["image.png", "image/png", "picture"]);
  });

  test("are fetched where the provider gives an address only, and fail whole when one is missing", async () => {
    const url = `${server.address}/a.png`;
    // The first picture has to be fetched from the server, and "iVBOR" is how any PNG file begins
    // in base64. The second comes inline under another field name and has no address to fetch.
    server.scriptFor("images", json({ data: [{ url }, { base64: "AAAA" }] }));
    const { images } = await generateImage(model, { model: "m1", prompt: "山" });
    expect(images).toEqual([{ url, b64Json: expect.stringMatching(/^iVBOR/) }, { b64Json: "AAAA" }]);

    // One picture is usable and the other entry is empty: the caller gets an error with status
    // 502, not a shorter list.
    server.scriptFor("images", json({ data: [{ url }, {}] }));
    await expect(generateImage(model, { model: "m1", prompt: "山" })).rejects.toMatchObject({ status: 502 });
    // The last record is the one to look at, because the successful call above left its own before
    // it.
    expect(ledger.at(-1)).toMatchObject({ success: false, errorKind: "server", imageCount: 1 });
  });
});
