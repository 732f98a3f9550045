import type {
  BrimelDesktop,
  CliModelsReply,
  CliModelsRequest,
  CliProbeSnapshot,
  ListedModel,
  RemoteModelsRequest,
} from "@tessary/shared-contracts";

/** What the settings ask about providers. Each request fails as its channel does. */
export const loadRemoteModels = async (desktop: BrimelDesktop, request: RemoteModelsRequest): Promise<ListedModel[]> =>
  available(desktop.listRemoteModels)(request);

export const discoverCliModels = async (desktop: BrimelDesktop, request: CliModelsRequest): Promise<CliModelsReply> =>
  available(desktop.listCliModels)(request);

/** By the id of the key. One that was never probed since the application started is missing. */
export const fetchCliProbeStatus = async (desktop: BrimelDesktop): Promise<Record<string, CliProbeSnapshot>> =>
  available(desktop.cliProbeStatus)();

export const runCliProbe = async (desktop: BrimelDesktop, input: { keyId: string }): Promise<CliProbeSnapshot> =>
  available(desktop.cliProbeRun)(input);

function available<Member>(member: Member | undefined): Member {
  if (!member) throw new Error("Desktop model provider bridge is unavailable");
  return member;
}
