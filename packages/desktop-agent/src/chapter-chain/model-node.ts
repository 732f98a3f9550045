import type { ChainNode, NodeContract, NodeResult, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { askForJson, type JsonCallDependencies, MAX_ATTEMPTS } from "./ask-for-json";

export interface ModelNodeSetting {
  /** Also the key under which a skip and a failure are told. */
  nodeId: string;
  /** Names the prompt file. */
  role: string;
  contract: NodeContract;
  /** The variables of the prompt's template. */
  buildPrompt: (run: RunSnapshot) => Record<string, string | null | undefined>;
  /** Throws when the reply is not acceptable. */
  parseOutput: (content: string, run: RunSnapshot) => NodeResult;
  /** The node has nothing to do in this run. */
  shouldSkip?: (run: RunSnapshot) => boolean;
  skipResult?: (run: RunSnapshot) => NodeResult;
}

/** A chain node that asks a model for one JSON reply. When it gets none, its result is an error and not a throw. */
export function createLlmNode(setting: ModelNodeSetting, dependencies: JsonCallDependencies): ChainNode {
  const { nodeId, role, contract, buildPrompt, parseOutput, shouldSkip, skipResult } = setting;
  return {
    contract,
    async run({ run }) {
      if (shouldSkip?.(run)) {
        return skipResult?.(run) ?? { stateKey: nodeId, artifact: { skipped: true, nodeId, role } };
      }
      const answer = await askForJson(dependencies, {
        nodeId,
        role,
        variables: buildPrompt(run),
        parse: (content) => parseOutput(content, run),
        subject: "createLlmNode.run",
      });
      if (answer.ok) return answer.reply;

      logger.error({ nodeId, role, err: answer.error }, "createLlmNode.run: all attempts failed → error artifact");
      const message = `LLM node "${nodeId}" failed after ${MAX_ATTEMPTS} attempts: ${answer.error}`;
      return { stateKey: nodeId, artifact: { error: true, nodeId, role, message } };
    },
  };
}
