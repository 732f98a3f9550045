import type { WikiSiteOverride } from "@tessary/shared-contracts";
import type { OutsideAddresses } from "../outside-addresses";

/** The built-in wikis. The official site refuses full-text search and parsing; its mirror allows both. */
export function wikiSitePresets({ moegirl, moegirlMirror }: OutsideAddresses): WikiSiteOverride[] {
  const sites: WikiSiteOverride[] = [
    { id: "moegirl-cn", name: "萌娘百科（官方站）", apiBaseUrl: moegirl, searchKind: "opensearch" },
    {
      id: "moegirl-uk",
      name: "萌娘百科（镜像站）",
      apiBaseUrl: moegirlMirror,
      searchKind: "fulltext",
      fulltextOnMirror: true,
    },
  ];
  return sites.filter(({ apiBaseUrl }) => apiBaseUrl);
}
