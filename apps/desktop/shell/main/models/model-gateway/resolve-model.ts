import { AUTOMATIC_MODEL } from "@tessary/desktop-agent";
import {
  type ApiKeyEntry,
  type DiscoveredModel,
  type ModelCapability,
  type ModelConfig,
  type ModelRef,
  type ResolvedModel,
  resolveModelInfoWithDefaults,
  type SlotAssignment,
} from "@tessary/shared-contracts";

/** The reference names no model that can be called; the message says what to mend in the settings. */
export class ModelResolutionError extends Error {
  override readonly name = "ModelResolutionError";
}

export interface ModelResolutionNeeds {
  readModelConfig: () => ModelConfig;
  prepareCredentials: () => Promise<void>;
  /** Why the credential of a key cannot be used now; nothing when it can. */
  credentialProblem: (apiKey: string | undefined) => string | undefined;
}

export type ModelResolution = ReturnType<typeof createModelResolution>;

/** Finds configured models. The configuration is read each time, so that a change counts from the next call on. */
export function createModelResolution({
  readModelConfig,
  prepareCredentials,
  credentialProblem,
}: ModelResolutionNeeds) {
  /** Tells what a model is. Its credential may still be encrypted: whoever calls the model uses `resolveModelToCall`. */
  const resolveModel = (ref: ModelRef, config = readModelConfig()): ResolvedModel => {
    const { key, model } = findUsableModel(ref, config.keys);
    return joinKeyAndModel(key, model);
  };

  /** Nothing where a call could not be made, whatever the reason. */
  const tryResolve = (ref: ModelRef, config: ModelConfig): ResolvedModel | undefined => {
    try {
      return resolveModel(ref, config);
    } catch (error) {
      if (error instanceof ModelResolutionError) return undefined;
      throw error;
    }
  };

  const firstModelFor = (capability: ModelCapability, config: ModelConfig): ResolvedModel | undefined => {
    for (const { id: keyId, models } of config.keys)
      for (const { id: modelId, enabled, capability: offered } of models) {
        const resolved = enabled && offered === capability && tryResolve({ keyId, modelId }, config);
        if (resolved) return resolved;
      }
    return undefined;
  };

  const designatedOrFirst = (ref: ModelRef | undefined, capability: ModelCapability, config: ModelConfig) =>
    (ref && tryResolve(ref, config)) ?? firstModelFor(capability, config);

  return {
    resolveModel,

    /** Waits for the stored credentials, and fails where that of the model's key cannot be used. */
    async resolveModelToCall(ref: ModelRef): Promise<ResolvedModel> {
      await prepareCredentials();
      const { key, model } = findUsableModel(ref, readModelConfig().keys);
      const problem = credentialProblem(key.apiKey);
      if (problem) throw new ModelResolutionError(`密钥“${key.name}”现在用不了：${problem}`);
      return joinKeyAndModel(key, model);
    },

    resolveEmbeddingModel: (config = readModelConfig()) =>
      designatedOrFirst(config.embeddingModel, "embedding", config),

    resolveRerankModel() {
      const config = readModelConfig();
      return designatedOrFirst(config.rerankModel, "rerank", config);
    },

    resolveSummaryModel: () => firstModelFor("text", readModelConfig()),

    resolveImageModel: () => firstModelFor("image", readModelConfig()),

    /** How much the model holds that work without a model of its own gets. */
    automaticWindowTokens: () => tryResolve(AUTOMATIC_MODEL, readModelConfig())?.limits?.contextWindow,

    /** Tells the agent how much the slot's model can hold, where the author has entered it. */
    enrichSlotAssignment(assignment: SlotAssignment | undefined): SlotAssignment | undefined {
      if (!assignment) return undefined;
      const key = readModelConfig().keys.find(({ id }) => id === assignment.keyId);
      const contextWindowTokens = key?.models.find(({ id }) => id === assignment.modelId)?.defaults?.contextWindow;
      return contextWindowTokens ? { ...assignment, contextWindowTokens } : assignment;
    },
  };
}

const isDefault = (id: string): boolean => id === "" || id === "default";

function findUsableModel(ref: ModelRef, keys: readonly ApiKeyEntry[]) {
  const { key, model } = findModel(ref, keys);
  if (!model.enabled)
    throw new ModelResolutionError(
      `Model '${model.alias || model.id}' is disabled in key '${key.name}'. Select an enabled model.`,
    );
  const missing = missingField(key);
  if (missing) throw new ModelResolutionError(`${missing} — fix the key in settings`);
  return { key, model };
}

function findModel({ keyId, modelId }: ModelRef, keys: readonly ApiKeyEntry[]) {
  const firstEnabled = ({ models }: ApiKeyEntry) => models.find(({ enabled }) => enabled);
  const named = keys.find(({ id }) => id === keyId);
  const key = named ?? (isDefault(keyId) ? keys.find(firstEnabled) : undefined);
  if (!key) throw new ModelResolutionError(`Model ref points to unknown key '${keyId}'`);
  const isAnyModel = !named && isDefault(modelId);
  const model =
    (isAnyModel ? undefined : key.models.find(({ id }) => id === modelId)) ??
    (isDefault(keyId) ? firstEnabled(key) : undefined);
  if (!model) throw new ModelResolutionError(`Model '${modelId}' not found in key '${key.name}'`);
  return { key, model };
}

function missingField({ protocol, name, cliExecutable, baseUrl, apiKey }: ApiKeyEntry): string | undefined {
  if (protocol === "antigravity-cli")
    return cliExecutable ? undefined : `CLI-form key '${name}' is missing its cliExecutable path`;
  if (!baseUrl?.trim()) return `HTTP-form key '${name}' is missing its baseUrl`;
  return apiKey?.trim() ? undefined : `HTTP-form key '${name}' is missing its apiKey`;
}

function joinKeyAndModel(key: ApiKeyEntry, { id: modelId, capability, defaults, extraBody }: DiscoveredModel) {
  const { thinking, limits, vision } = resolveModelInfoWithDefaults(modelId, defaults);
  const isCli = key.protocol === "antigravity-cli";
  const resolved: ResolvedModel = {
    keyId: key.id,
    modelId,
    protocol: key.protocol,
    baseUrl: key.baseUrl ?? "",
    apiKey: key.apiKey ?? "",
    capability,
    thinkingKind: thinking,
    limits,
    // The command-line agent takes no pictures, whatever its model could see.
    vision: isCli ? undefined : vision,
    cliExecutable: isCli ? key.cliExecutable : undefined,
    customHeaders: unlessEmpty(key.customHeaders),
    extraBody: unlessEmpty(extraBody),
    defaultTemperature: defaults?.temperature,
    defaultTopP: defaults?.topP,
    defaultFrequencyPenalty: defaults?.frequencyPenalty,
    defaultPresencePenalty: defaults?.presencePenalty,
    timeoutSeconds: key.timeoutSeconds,
    verifySsl: key.verifySsl,
    streamingDisabled: key.streamingDisabled,
  };
  return resolved;
}

function unlessEmpty<Fields extends object>(fields: Fields | undefined): Fields | undefined {
  return fields && Object.keys(fields).length > 0 ? fields : undefined;
}
