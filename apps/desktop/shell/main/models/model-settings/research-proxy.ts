import { existsSync } from "node:fs";
import { join } from "node:path";
import type { BrowsingPartition, ProxyChoice } from "@tessary/desktop-host";
import {
  DEFAULT_RESEARCH_NET_CONFIG,
  flatText,
  type ResearchNetConfig,
  researchNetConfigSchema,
} from "@tessary/shared-contracts";
import { givenText, readFlatFile, writeFlatFile } from "../../ground/flat-file";
import type { Logger } from "../../ground/logging/process-logger";
import { getModelDir } from "./model-folder";

/** This computer itself is never reached through a proxy. */
const DEFAULT_PROXY_BYPASS = "localhost,127.0.0.1,::1";

export interface ResearchProxyNeeds {
  home: string;
  research: Pick<BrowsingPartition, "setProxy">;
  log: Logger;
}

/** How the research tools reach the network. Model calls go their own way. */
export function createResearchProxy({ home, research, log }: ResearchProxyNeeds) {
  const path = join(getModelDir(home), "research-net.yaml");

  /** Never fails: without the change, research keeps the proxy that it had. */
  const applyResearchProxy = async (setting: ResearchNetConfig): Promise<void> => {
    try {
      await research.setProxy(proxyChoice(setting));
    } catch (err) {
      const problem = "applyResearchProxy: setProxy failed — research network keeps the previous proxy state";
      log.warn({ err, mode: setting.proxyMode }, problem);
    }
  };

  /** A file that makes no sense means the system's proxy. */
  const readResearchNetConfig = (): ResearchNetConfig => {
    if (!existsSync(path)) return { ...DEFAULT_RESEARCH_NET_CONFIG };
    try {
      const lines = readFlatFile(path);
      return researchNetConfigSchema.parse({
        proxyMode: lines.get("proxyMode") || undefined,
        proxyUrl: givenText(lines, "proxyUrl"),
        proxyBypass: givenText(lines, "proxyBypass"),
      });
    } catch {
      return { ...DEFAULT_RESEARCH_NET_CONFIG };
    }
  };

  return {
    readResearchNetConfig,
    applyResearchProxy,
    applyResearchProxyFromDisk: () => applyResearchProxy(readResearchNetConfig()),

    /** Throws for a setting that makes no sense, and changes nothing then. */
    writeResearchNetConfig(given: unknown): void {
      const setting = researchNetConfigSchema.parse(given);
      const lines = Object.entries(setting).filter(([, value]) => value !== undefined);
      writeFlatFile(path, new Map(lines.map(([key, value]) => [key, flatText(value)])));
      void applyResearchProxy(setting);
    },
  };
}

function proxyChoice({ proxyMode, proxyUrl, proxyBypass }: ResearchNetConfig): ProxyChoice {
  if (proxyMode === "off") return "direct";
  const server = proxyMode === "custom" && proxyUrl?.trim();
  return server ? { server, bypass: resolveProxyBypassList(proxyBypass) } : "system";
}

function resolveProxyBypassList(extraHosts = ""): string {
  return [DEFAULT_PROXY_BYPASS, extraHosts.trim()].filter(Boolean).join(",");
}
