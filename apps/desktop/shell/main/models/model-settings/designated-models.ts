import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { flatText, type ModelConfig, type ModelRef } from "@tessary/shared-contracts";
import { givenText, type NewFlatLines, readFlatFile, writeFlatFile } from "../../ground/flat-file";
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

    /** The pages hold these choices from now on. */
    noteShownModels({ embeddingModel, rerankModel, visionModel }: ModelConfig): void {
      embedding.noteShown(embeddingModel);
      rerank.noteShown(rerankModel);
      vision.noteShown(visionModel);
    },
  };
}

function designation(path: string) {
  /** False when the pages were told of no choice. The file may have been unreadable then, so it survives their save. */
  let isShown = true;
  const noteShown = (model: ModelRef | undefined): void => {
    isShown = model !== undefined;
  };
  return {
    noteShown,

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

    /** Without a model, the choice that the pages held is withdrawn. */
    write(model: ModelRef | undefined): void {
      if (model) writeFlatFile(path, linesOf(model));
      else if (isShown) rmSync(path, { force: true });
      noteShown(model);
    },
  };
}

const linesOf = ({ keyId, modelId }: ModelRef): NewFlatLines =>
  new Map([
    ["keyId", flatText(keyId)],
    ["modelId", flatText(modelId)],
  ]);
