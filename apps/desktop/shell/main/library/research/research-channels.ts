/*
 * Answers the calls of the settings page about research: loading, saving and two trials of what is
 * configured. Loading joins the network, parser and search settings into one view, in which each
 * search key is blank and a flag tells whether one is stored. Saving checks the whole config at
 * once and then hands each part to its own store.
 */
import { type ResearchConfigView, researchConfigSaveSchema } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { createResearchProxy } from "../../models/model-settings/research-proxy";
import type { PictureReading } from "../picture-reading/picture-reading";
import type { Research } from "./research";

export interface ResearchConfigChannelsNeeds {
  research: Pick<Research, "searchSettings" | "parserSettings" | "localInstance" | "wikiPresets" | "probeDocParser">;
  pictureReading: Pick<PictureReading, "canaryProbeVision">;
  researchProxy: Pick<ReturnType<typeof createResearchProxy>, "readResearchNetConfig" | "writeResearchNetConfig">;
}

/** The settings of research. */
export function registerResearchConfigIpc(
  channels: DesktopChannels,
  { research, researchProxy, pictureReading }: ResearchConfigChannelsNeeds,
): void {
  const { searchSettings, parserSettings, localInstance, wikiPresets } = research;

  channels.answer("research:load-config", (): ResearchConfigView => {
    // What is read here holds the real keys. In the view the blanks must stay behind the spread,
    // since the later property wins, and a further key needs its own blank there or the spread
    // would carry it to the page.
    const search = searchSettings.readSearchConfig();
    return {
      net: researchProxy.readResearchNetConfig(),
      docParser: parserSettings.readDocParserConfig(),
      search: {
        ...search,
        // Keys stay in the main process.
        tavilyApiKey: "",
        bochaApiKey: "",
        anysearchApiKey: "",
        tavilyApiKeySet: Boolean(search.tavilyApiKey),
        bochaApiKeySet: Boolean(search.bochaApiKey),
        anysearchApiKeySet: Boolean(search.anysearchApiKey),
      },
      wikiPresets: wikiPresets.map(({ id, name, apiBaseUrl, searchKind }) => ({ id, name, apiBaseUrl, searchKind })),
    };
  });

  channels.answer("research:save-config", async (config) => {
    // All of it before the first file is written.
    const { search, net, docParser } = researchConfigSaveSchema.parse(config);
    // The parse has thrown by now if one part is wrong, so none is written. The reset of the local
    // probe waits until all three parts are stored.
    await searchSettings.writeSearchConfig(search);
    researchProxy.writeResearchNetConfig(net);
    parserSettings.writeDocParserConfig(docParser);
    localInstance.resetSearxngLocalhostProbe();
  });

  channels.answer("research:probe-doc-parser", () => research.probeDocParser({ force: true }));
  channels.answer("research:canary-vision", (ref) => pictureReading.canaryProbeVision(ref));
}
