import type { ModelConfig } from "@tessary/shared-contracts";
import { createModelResolution } from "../../apps/desktop/shell/main/models/model-gateway/resolve-model";

/** The models of a configuration that only the test holds, with credentials that nothing has to open first. */
export const modelsInMemory = (readModelConfig: () => ModelConfig) =>
  createModelResolution({
    readModelConfig,
    prepareCredentials: async () => undefined,
    credentialProblem: () => undefined,
  });
