import { request } from "../member-kinds";

/** The command-line agent. */
export const commandLineAgentMembers = {
  agyBridgeStatus: request("agy-bridge:status").as<() => unknown>(),
  agyBridgeSetConsent: request("agy-bridge:consent").as<(input: unknown) => unknown>(),
  agyBridgeRevoke: request("agy-bridge:revoke").as<() => unknown>(),
  agyTextAgentStatus: request("agy-text-agent:status").as<() => unknown>(),
  agyTextAgentEnable: request("agy-text-agent:enable").as<() => unknown>(),
  agyTextAgentDisable: request("agy-text-agent:disable").as<() => unknown>(),
};
