import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/**
 * A key with one model, stored in `home` before the application starts. Its credential lies in the clear, as an early
 * version left it: it serves where the system keeps none.
 */
export function storeModelKey(home: string, { address }: { address: string }, modelId = "writer-large"): void {
  const file = join(home, ".brimel", "model", "keys", "key_001.yaml");
  mkdirSync(dirname(file), { recursive: true });
  const model = `models.0.id: ${modelId}\nmodels.0.enabled: true\n`;
  writeFileSync(file, `id: key_001\nbaseUrl: ${address}\napiKey: sk-clear\n${model}`);
}
