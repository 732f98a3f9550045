import { z } from "zod";
import { trimmedText } from "../record-rules/field-rules";

/** How research reaches the network: as the system does, through the author's own proxy, or directly. */
export const researchProxyModeSchema = z.enum(["system", "custom", "off"]);
export type ResearchProxyMode = z.infer<typeof researchProxyModeSchema>;

export const researchNetConfigSchema = z
  .object({
    proxyMode: researchProxyModeSchema.default("system"),
    /** Scheme, host and port of an HTTP or SOCKS5 proxy. */
    proxyUrl: trimmedText.optional(),
    /** Hosts reached without the proxy, separated by commas, besides this computer itself. */
    proxyBypass: trimmedText.optional(),
  })
  .refine(({ proxyMode, proxyUrl }) => proxyMode !== "custom" || proxyUrl !== undefined, {
    path: ["proxyUrl"],
    error: "custom 代理模式必须配置 proxyUrl",
  });
export type ResearchNetConfig = z.infer<typeof researchNetConfigSchema>;

export const DEFAULT_RESEARCH_NET_CONFIG: Readonly<ResearchNetConfig> = Object.freeze({ proxyMode: "system" });
