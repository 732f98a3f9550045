import { useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import { useAppStore } from "../../store/use-app-store";
import { deriveBridgeLaneActive } from "../bridge-consent";

/** Whether the leader of the conversation in view calls its tools over the command-line agent's bridge. */
export function useAgyBridgeLaneActive(): boolean {
  const consent = useAgyBridgeStore(({ status }) => status?.state);
  return useAppStore(({ agentSessionId, activeModelBySession, modelConfig }) => {
    const activeModel = agentSessionId ? activeModelBySession[agentSessionId] : undefined;
    return deriveBridgeLaneActive(consent, activeModel, modelConfig?.taskModels?.dialogue, modelConfig);
  });
}
