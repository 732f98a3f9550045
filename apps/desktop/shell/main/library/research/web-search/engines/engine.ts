import { readTextWithCap } from "../../../../../research-network/capped-body";
import type { NetFetch, ResearchRequest } from "../../../../../research-network/research-fetch";

export interface SearchHit {
  title: string;
  url: string;
  /** Possibly empty. */
  snippet: string;
  /** The engine that found it. */
  engine: string;
}

export type FoundPage = Omit<SearchHit, "engine">;

/** What an engine's page of results holds. */
export interface ResultPage {
  hits: FoundPage[];
  /** The page asks whether somebody is a robot. */
  isBlocked: boolean;
}

/** One link of the chain, made anew for every search. */
export interface EngineAdapter {
  id: string;
  /** Calls to one host are kept apart. */
  hosts: string[];
  /** Never answers an empty list: without hits it fails. */
  search(query: string, signal?: AbortSignal): Promise<FoundPage[]>;
}

/** An engine that gave nothing, with the reason for the author. */
export class EngineUnavailableError extends Error {
  override readonly name = "EngineUnavailableError";

  constructor(
    readonly reason: "http" | "anti-bot" | "empty" | "network",
    message: string,
  ) {
    super(message);
  }
}

const ENGINE_BODY_MAX_BYTES = 2 * 1024 * 1024;

export interface EngineReply {
  status: number;
  ok: boolean;
  text: string;
  finalUrl: string;
  setCookie: string[];
}

export type EngineFetch = (
  url: string,
  request?: ResearchRequest,
  options?: { signal?: AbortSignal; timeoutMs?: number },
) => Promise<EngineReply>;

export const createEngineFetch =
  (netFetch: NetFetch): EngineFetch =>
  async (url, request, options) => {
    const response = await netFetch(url, request, options);
    const text = await readTextWithCap(response, ENGINE_BODY_MAX_BYTES, url);
    const { status, ok, url: finalUrl, headers } = response;
    return { status, ok, text, finalUrl, setCookie: headers.getSetCookie() };
  };

export function assertAnswered({ ok, status }: EngineReply, url: string): void {
  if (!ok) throw httpFailure(status, url);
}

export const httpFailure = (status: number, url: string) =>
  new EngineUnavailableError("http", `HTTP ${status}：${url}`);

export const emptyResult = (query: string) => new EngineUnavailableError("empty", `「${query}」无搜索结果`);

export function hitsOrFailure(hits: FoundPage[], query: string): FoundPage[] {
  if (hits.length === 0) throw emptyResult(query);
  return hits;
}

/** The address text itself where it is no address. */
export const hostOf = (address: string): string => (URL.canParse(address) ? new URL(address).hostname : address);
