import { ResearchNetworkError } from "./research-errors";
import type { ResearchResponse } from "./research-fetch";

type Body = Pick<ResearchResponse, "headers" | "body" | "discard">;

/** Fails for a body of more bytes, and never answers a part of one. `url` is for the message. */
export async function readBodyWithCap(response: Body, maxBytes: number, url?: string): Promise<Buffer> {
  const place = url ? `：${url}` : "";
  const declared = Number(response.headers.get("content-length") ?? Number.NaN);
  if (Number.isFinite(declared) && declared > maxBytes) {
    response.discard();
    const problem = `响应体过大（Content-Length ${declared} 字节，超过 ${maxBytes} 上限）${place}`;
    throw new ResearchNetworkError(problem, "body-too-large");
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body) {
    length += chunk.length;
    if (length > maxBytes)
      throw new ResearchNetworkError(`响应体超过 ${maxBytes} 字节上限，已中止下载${place}`, "body-too-large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, length);
}

/** Reads every body as UTF-8, whatever it says of itself. */
export const readTextWithCap = async (response: Body, maxBytes: number, url?: string): Promise<string> =>
  new TextDecoder().decode(await readBodyWithCap(response, maxBytes, url));
