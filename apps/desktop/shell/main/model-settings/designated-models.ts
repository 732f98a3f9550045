import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { flatText, type ModelRef } from "@tessary/shared-contracts";
import { givenText, type NewFlatLines, readFlatFile, writeFlatFile } from "../flat-file";
import { getModelDir } from "./model-folder";

/** The models that the author chose for the whole application: one small file each, absent without a choice. */
export function createDesignatedModels(home: string) {
  const embedding = designation(join(getModelDir(home), "embedding-model.yaml"));
  const rerank = designation(join(getModelDir(home), "rerank-model.yaml"));
  const vision = designation(join(getModelDir(home), "vision-model.yaml"));
  return {
    readEmbeddingModel: embedding.read,
    writeEmbeddingModel: embedding.write,
    readRerankModel: rerank.read,
    writeRerankModel: rerank.write,
    readVisionModel: vision.read,
    writeVisionModel: vision.write,
  };
}

function designation(path: string) {
  return {
    /** A model or key that has gone since is still answered: whoever calls the model deals with it. */
    read(): ModelRef | undefined {
      if (!existsSync(path)) return undefined;
      try {
        const lines = readFlatFile(path);
        const keyId = givenText(lines, "keyId")?.trim();
        const modelId = givenText(lines, "modelId")?.trim();
        return keyId && modelId ? { keyId, modelId } : undefined;
      } catch {
        return undefined;
      }
    },
    write(model: ModelRef | undefined): void {
      if (!model) rmSync(path, { force: true });
      else writeFlatFile(path, linesOf(model));
    },
  };
}

const linesOf = ({ keyId, modelId }: ModelRef): NewFlatLines =>
  new Map([
    ["keyId", flatText(keyId)],
    ["modelId", flatText(modelId)],
  ]);
