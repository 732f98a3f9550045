import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/**
 * A key with one model that writes, and those that embed, stored in `home` before the application starts.
 * Its credential lies in the clear, as an early version left it: it serves where the system keeps none.
 */
export function storeModelKey(
  home: string,
  { address }: { address: string },
  modelId = "writer-large",
  ...embeddingModelIds: string[]
): void {
  const file = join(home, ".brimel", "model", "keys", "key_001.yaml");
  mkdirSync(dirname(file), { recursive: true });
  const lines = ["id: key_001", `baseUrl: ${address}`, "apiKey: sk-clear"];
  lines.push(`models.0.id: ${modelId}`, "models.0.enabled: true");
  for (const [at, id] of embeddingModelIds.entries()) {
    const model = `models.${at + 1}`;
    lines.push(`${model}.id: ${id}`, `${model}.capability: embedding`, `${model}.enabled: true`);
  }
  writeFileSync(file, `${lines.join("\n")}\n`);
}
