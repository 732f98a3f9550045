import type { ModelProtocol, ModelRef, RedactedModelConfig } from "@tessary/shared-contracts";

export interface TextModelChoice {
  ref: ModelRef;
  label: string;
  protocol: ModelProtocol;
}

/** The models that can write prose. The command-line agent's are left out unless they are asked for. */
export function listNovelTextModelRefs(
  keys: RedactedModelConfig["keys"],
  { includeCli = false }: { includeCli?: boolean } = {},
): TextModelChoice[] {
  return keys
    .filter(({ protocol }) => includeCli || protocol !== "antigravity-cli")
    .flatMap(({ id, name, protocol, models }) =>
      models
        .filter(({ enabled, capability }) => enabled && capability === "text")
        .map((model) => ({ ref: { keyId: id, modelId: model.id }, label: `${name} - ${model.alias}`, protocol })),
    );
}
