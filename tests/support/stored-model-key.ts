import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/**
 * A key with one model that writes, and one that embeds when it is named, stored in `home` before the application starts.
 * Its credential lies in the clear, as an early version left it: it serves where the system keeps none.
 */
export function storeModelKey(
  home: string,
  { address }: { address: string },
  modelId = "writer-large",
  embeddingModelId?: string,
): void {
  const file = join(home, ".brimel", "model", "keys", "key_001.yaml");
  mkdirSync(dirname(file), { recursive: true });
  const lines = ["id: key_001", `baseUrl: ${address}`, "apiKey: sk-clear"];
  lines.push(`models.0.id: ${modelId}`, "models.0.enabled: true");
  if (embeddingModelId) {
    lines.push(`models.1.id: ${embeddingModelId}`, "models.1.capability: embedding", "models.1.enabled: true");
  }
  writeFileSync(file, `${lines.join("\n")}\n`);
}
