/*
 * Connects the channels of the settings pages to model discovery, the login probes and the switch
 * of the text agent. It keeps no state and mostly passes requests straight on.
 */
import type { CliModelsReply } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { TextAgent } from "./agent-files/text-agent";
import { type DiscoveryNeeds, discoverCliModels } from "./keys/list-models";
import type { KeyProbes } from "./keys/probe-login";

export interface CommandLineAgentChannelsNeeds extends DiscoveryNeeds {
  keyProbes: KeyProbes;
  textAgent: TextAgent;
}

/** The command-line agent, for the settings pages. */
export function registerCommandLineAgentIpc(channels: DesktopChannels, needs: CommandLineAgentChannelsNeeds): void {
  const { keyProbes, textAgent } = needs;
  channels.answer("model:list-cli-models", async (request): Promise<CliModelsReply> => {
    // The request's type proves nothing at run time, so the value is checked as unknown. A missing
    // path is allowed: discovery then looks for the agent itself.
    const executable: unknown = request?.cliExecutable;
    if (executable !== undefined && typeof executable !== "string") {
      return { ok: false, error: "discovery-failed", detail: "cliExecutable must be a string" };
    }
    return discoverCliModels(executable, needs);
  });
  // Handed over without their object, here and for the text agent below, so these functions must
  // not depend on `this`.
  channels.answer("model:cli-probe-status", keyProbes.latestProbeStatus);
  channels.answer("model:cli-probe-run", (request) => keyProbes.runCliProbeForKey(request?.keyId));
  channels.answer("agy-text-agent:status", textAgent.buildTextAgentStatusView);
  channels.answer("agy-text-agent:enable", textAgent.enable);
  channels.answer("agy-text-agent:disable", textAgent.disable);
}
