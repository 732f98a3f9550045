import type { CliModelsReply } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { type DiscoveryNeeds, discoverCliModels } from "./keys/list-models";

export type CommandLineAgentChannelsNeeds = DiscoveryNeeds;

/** The command-line agent, for the settings pages. */
export function registerCommandLineAgentIpc(channels: DesktopChannels, needs: CommandLineAgentChannelsNeeds): void {
  channels.answer("model:list-cli-models", async (request): Promise<CliModelsReply> => {
    const executable: unknown = request?.cliExecutable;
    if (executable !== undefined && typeof executable !== "string") {
      return { ok: false, error: "discovery-failed", detail: "cliExecutable must be a string" };
    }
    return discoverCliModels(executable, needs);
  });
}
