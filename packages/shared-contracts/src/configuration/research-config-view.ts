import type { DocParserConfig, DocParserKind } from "./document-parser";
import type { ResearchNetConfig } from "./research-network";
import type { SearchConfig, WikiSiteOverride } from "./research-search";

/** What the settings page gets to see: of a stored key only that there is one. */
export interface ResearchConfigView {
  net: ResearchNetConfig;
  docParser: DocParserConfig;
  search: SearchConfig & { tavilyApiKeySet: boolean; bochaApiKeySet: boolean; anysearchApiKeySet: boolean };
  /** The built-in sites. */
  wikiPresets: Omit<WikiSiteOverride, "fulltextOnMirror">[];
}

export interface DocParserProbe {
  ok: boolean;
  /** Missing when no service is configured. */
  kind?: DocParserKind;
  /** Why it failed, for the author. */
  detail?: string;
}

/** Whether a model really sees the pictures that it is sent. */
export type VisionCanaryReply =
  | { ok: true; answer: string }
  /** "silent-strip": it answered without having seen the picture. */
  | { ok: false; reason: "resolve-failed" | "generate-failed" | "silent-strip"; message: string };
