import type {
  AgyBridgeConsent,
  AgyBridgeConsentAnswer,
  AgyBridgeRevokeAnswer,
  AgyBridgeStatusView,
} from "../../agent/bridge-consent";
import type {
  AgyTextAgentDisableReply,
  AgyTextAgentEnableReply,
  AgyTextAgentStatusView,
} from "../../agent/text-agent-file";
import { request } from "../member-kinds";

/** The command-line agent. */
export const commandLineAgentMembers = {
  agyBridgeStatus: request("agy-bridge:status").as<() => AgyBridgeStatusView>(),
  agyBridgeSetConsent:
    request("agy-bridge:consent").as<(input: { consent: AgyBridgeConsent }) => AgyBridgeConsentAnswer>(),
  agyBridgeRevoke: request("agy-bridge:revoke").as<() => AgyBridgeRevokeAnswer>(),
  agyTextAgentStatus: request("agy-text-agent:status").as<() => AgyTextAgentStatusView>(),
  agyTextAgentEnable: request("agy-text-agent:enable").as<() => AgyTextAgentEnableReply>(),
  agyTextAgentDisable: request("agy-text-agent:disable").as<() => AgyTextAgentDisableReply>(),
};
