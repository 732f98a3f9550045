/*
 * Answers requests without a script: it lists models and computes embeddings, rankings and
 * pictures from the request itself. The endpoint picks the branch, and a chat request is refused
 * with its prompt in the message, so that a failing test shows which request had no reply. Vectors
 * and pictures follow from the texts and the creation time is fixed, so equal requests get equal
 * answers.
 */
import { plainPicture } from "./plain-picture";
import type { ReceivedRequest, RequestBody } from "./received-request";
import { httpRefusal, type JsonReply } from "./refusals";
import { similarity, textVector } from "./text-vector";

export interface OwnAnswerOptions {
  models?: readonly string[];
  /** The length of embedding vectors, unless a request names its own. */
  dimensions?: number;
}

/**
 * Query and documents must have vectors of one length to be compared. The `dimensions` option does
 * not touch this, so it cannot change a ranking.
 */
const RERANK_DIMENSIONS = 1024;

/** What the server answers by itself. What a model says must be scripted: an invented text would prove nothing. */
export function ownAnswer(request: ReceivedRequest, options: OwnAnswerOptions): JsonReply {
  const { models = ["writer-large", "writer-small", "embedder", "reranker", "painter"], dimensions = 256 } = options;
  switch (request.endpoint) {
    case "chat":
      return httpRefusal(request, 400, `No reply is scripted for this request: ${request.prompt}`);
    case "models":
      return { status: 200, body: { object: "list", data: models.map((id) => ({ id, object: "model" })) } };
    case "embeddings":
      return { status: 200, body: embeddings(request.body, dimensions) };
    case "rerank":
      return { status: 200, body: ranking(request.body) };
    case "images":
      return { status: 200, body: pictures(request) };
  }
}

function embeddings({ model, input = [], dimensions }: RequestBody, usualDimensions: number) {
  // A single text and a list are treated alike from here on.
  const texts = [input].flat();
  const tokens = texts.join("").length;
  return {
    object: "list",
    model,
    data: texts.map((text, index) => ({
      object: "embedding",
      index,
      embedding: textVector(text, dimensions ?? usualDimensions),
    })),
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  };
}

/** The best document first, as rerank models answer. */
function ranking({ model, query = "", documents = [], top_n }: RequestBody) {
  const wanted = textVector(query, RERANK_DIMENSIONS);
  // `index` keeps the place in the request, which sorting would lose. Vectors can point apart and
  // give a negative similarity, which becomes a score of 0.
  const results = documents.map((text, index) => ({
    index,
    relevance_score: Math.max(0, similarity(wanted, textVector(text, RERANK_DIMENSIONS))),
  }));
  // Equal scores keep the order of the request, as the sort is stable. Without `top_n`, `slice`
  // keeps all results.
  return { model, results: results.sort((a, b) => b.relevance_score - a.relevance_score).slice(0, top_n) };
}

function pictures({ body, form }: ReceivedRequest) {
  // An image edit comes as a form with an empty body, so each value is looked up in the body first
  // and then among the form's fields.
  const field = (name: string) => form?.get(name)?.toString();
  const prompt = body.prompt ?? field("prompt") ?? "";
  const count = body.n ?? Number(field("n") ?? 1);
  const size = body.size ?? field("size");
  return {
    created: 1_700_000_000,
    data: Array.from({ length: count }, (_, index) => ({
      b64_json: plainPicture(`${prompt} ${index}`, size).toString("base64"),
    })),
  };
}
