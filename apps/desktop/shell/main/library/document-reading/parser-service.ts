/*
 * Sends documents to a configured service for Markdown, and finds out whether that service
 * answers. A probe reads the settings itself and keeps its outcome in `known`, which parsing
 * neither reads nor changes. Parsing takes its configuration from the caller, and the protocol of
 * that type says where the form goes, what it holds and where the Markdown lies in the reply.
 * Failed requests come back as values with a text for the author.
 */
import {
  type DocParserConfig,
  type DocParserKind,
  type DocParserProbe,
  errorMessage,
  isWrittenText,
  parseJson,
} from "@tessary/shared-contracts";
import { readTextWithCap } from "../../../research-network/capped-body";
import type { NetFetch } from "../../../research-network/research-fetch";
import { type ParserProtocol, PROTOCOLS } from "./parser-protocols";
import type { ParserSettings } from "./parser-settings";

/** A service may recognise the text of hundreds of pages before it answers. */
const PARSE_TIMEOUT_MS = 120_000;
const PROBE_TIMEOUT_MS = 2_000;
const REPLY_MAX_BYTES = 8 * 1024 * 1024;

export type ParserReply =
  | { ok: true; markdown: string; via: `endpoint-${DocParserKind}` }
  | { ok: false; error: string };

export interface DocumentFile {
  bytes: Uint8Array;
  name: string;
  /**
   * May be empty: the form then gives the file as `application/octet-stream`.
   */
  mediaType: string;
}

/** The author's own service that turns documents into Markdown, scanned ones too. Nothing here throws. */
export function createParserService(settings: Pick<ParserSettings, "readDocParserConfig">, netFetch: NetFetch) {
  /** Kept until the service changes: a document need not wait for one that was not there. */
  let known: { key: string; outcome: DocParserProbe } | undefined;

  // Gives undefined when the service is well and otherwise the reason, so a status such as 503 and
  // a broken connection reach the probe in the same way.
  const ask = async (url: string, signal?: AbortSignal): Promise<string | undefined> => {
    try {
      const response = await netFetch(url, {}, { signal, timeoutMs: PROBE_TIMEOUT_MS });
      response.discard();
      return response.ok ? undefined : `端点健康检查返回 HTTP ${response.status}`;
    } catch (error) {
      return errorMessage(error);
    }
  };

  // Leaves the status for the caller to judge and lets errors through, which `parseViaEndpoint`
  // turns into a refusal.
  const send = async (protocol: ParserProtocol, base: string, file: DocumentFile, signal?: AbortSignal) => {
    const url = base + protocol.path;
    const { FormData } = await import("undici");
    const form = new FormData();
    const type = file.mediaType || "application/octet-stream";
    // The inner copy holds just the bytes of this view, even where `file.bytes` is a window on a
    // larger buffer.
    form.append(protocol.fileField, new Blob([new Uint8Array(file.bytes)], { type }), file.name);
    for (const [name, value] of protocol.wishes) form.append(name, value);
    const response = await netFetch(url, { method: "POST", body: form }, { signal, timeoutMs: PARSE_TIMEOUT_MS });
    return { ok: response.ok, status: response.status, text: await readTextWithCap(response, REPLY_MAX_BYTES, url) };
  };

  return {
    /** Whether the service answers. `force` asks it although that is known. */
    async probeDocParser({
      force = false,
      signal,
    }: {
      force?: boolean;
      signal?: AbortSignal;
    } = {}): Promise<DocParserProbe> {
      const { type, baseUrl } = settings.readDocParserConfig();
      if (!type || !baseUrl) return { ok: false, detail: "未配置文档解析端点（使用内置解析）" };
      // Both parts count, so a new type or address no longer matches the kept outcome, and nobody
      // has to clear it.
      const key = `${type}|${baseUrl}`;
      if (!force && known?.key === key) return known.outcome;
      const detail = await ask(`${withoutFinalSlashes(baseUrl)}/health`, signal);
      const outcome = detail === undefined ? { ok: true, kind: type } : { ok: false, kind: type, detail };
      // A caller who stopped waiting has learned nothing of the service.
      if (!signal?.aborted) known = { key, outcome };
      return outcome;
    },

    async parseViaEndpoint(
      { type, baseUrl }: DocParserConfig,
      file: DocumentFile,
      signal?: AbortSignal,
    ): Promise<ParserReply> {
      if (!type || !baseUrl) return { ok: false, error: "未配置文档解析端点" };
      const protocol = PROTOCOLS[type];
      try {
        const { ok, status, text } = await send(protocol, withoutFinalSlashes(baseUrl), file, signal);
        if (!ok) return { ok: false, error: `${protocol.name} 端点返回 HTTP ${status}` };
        const reply = parseJson(text);
        if (reply === undefined) return { ok: false, error: `${protocol.name} 端点响应不是合法 JSON` };
        const markdown = protocol.markdownOf(reply);
        // The shape of the reply is unknown until here: an absent field and a value that is no
        // text both end in `protocol.missing`.
        if (isWrittenText(markdown)) return { ok: true, markdown, via: `endpoint-${type}` };
        return { ok: false, error: protocol.missing };
      } catch (error) {
        return { ok: false, error: `解析端点调用失败：${errorMessage(error)}` };
      }
    },
  };
}

/**
 * The paths added behind it begin with a slash: "host/api//" becomes "host/api", and the probe
 * asks "host/api/health".
 */
const withoutFinalSlashes = (address: string): string => address.replace(/\/+$/, "");
