import type { ModelProtocol } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";

const KEYS: Readonly<Record<ModelProtocol, string>> = {
  "openai-compatible": "settings.protocolOpenAICompatible",
  "anthropic-compatible": "settings.protocolAnthropicCompatible",
  "antigravity-cli": "settings.protocolAntigravityCli",
};
const keyOf = new Map<string, string>(Object.entries(KEYS));

/** Calls are listed for as long as they are kept, also those by a protocol that is gone. */
export const protocolLabel = (protocol: string, t: Lookup): string => t(keyOf.get(protocol) ?? protocol);
