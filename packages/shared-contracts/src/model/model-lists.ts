import type { ModelCapability, ModelProtocol } from "./model-reference";

/** What the settings know of a provider when they ask for its models: a stored key, or one that is still being entered. */
export type RemoteModelsRequest =
  | { keyId: string }
  | {
      keyId?: undefined;
      protocol?: Exclude<ModelProtocol, "antigravity-cli">;
      baseUrl: string;
      apiKey: string;
      customHeaders?: Record<string, string>;
      /** Despite its name, true turns the check of the server's certificate off. */
      verifySsl?: boolean;
    };

/** A model that a provider offers. */
export interface ListedModel {
  id: string;
  capability: ModelCapability;
  alias: string;
}
