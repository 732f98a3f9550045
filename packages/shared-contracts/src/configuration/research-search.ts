import { z } from "zod";
import { nonEmptyText, trimmedText } from "../record-rules/field-rules";

/** Which of a wiki's two searches answers best: by the beginning of a title, or in the whole text. */
export const wikiSearchKindSchema = z.enum(["opensearch", "fulltext"]);
export type WikiSearchKind = z.infer<typeof wikiSearchKindSchema>;

/** A wiki that the author added to the built-in ones. */
export const wikiSiteOverrideSchema = z.object({
  /** By which tools name the site. One that is taken already has no effect. */
  id: trimmedText,
  name: trimmedText,
  /** Without a final slash. */
  apiBaseUrl: trimmedText.pipe(z.url()),
  searchKind: wikiSearchKindSchema,
  /** The site's whole interface is open, so that its pages can be read through it too. */
  fulltextOnMirror: z.boolean().optional(),
});
export type WikiSiteOverride = z.infer<typeof wikiSiteOverrideSchema>;

/** Tried in this order where the author has set none. */
export const DEFAULT_SEARCH_ENGINE_ORDER: readonly string[] = ["searxng-local", "bing", "baidu", "ddg"];

export const searchConfigSchema = z.object({
  /** Ids in the order of preference. Unknown ones are passed over. */
  engineOrder: z.array(nonEmptyText).min(1).optional(),
  /** Instances must answer in JSON. */
  searxngUrls: z.array(trimmedText).min(1).optional(),
  /** Look for an instance on this computer. */
  searxngLocalhostProbe: z.boolean().default(true),
  tavilyApiKey: trimmedText.optional(),
  bochaApiKey: trimmedText.optional(),
  anysearchApiKey: trimmedText.optional(),
  wikiSitesOverrides: z.array(wikiSiteOverrideSchema).min(1).optional(),
});
export type SearchConfig = z.infer<typeof searchConfigSchema>;

export const DEFAULT_SEARCH_CONFIG: Readonly<SearchConfig> = Object.freeze({ searxngLocalhostProbe: true });
