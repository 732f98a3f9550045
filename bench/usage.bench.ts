import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { GenerationCallRecord } from "@tessary/model-protocols";
import { DEFAULT_USER_PREFERENCES } from "@tessary/shared-contracts";
import { createDatabase } from "../apps/desktop/shell/main/database/connection";
import { createRecordedLog } from "../apps/desktop/shell/main/logging/recorded-log";
import { createUsageLedger } from "../apps/desktop/shell/main/usage/ledger-store";
import { createMonthlyBudget } from "../apps/desktop/shell/main/usage/monthly-budget";
import { buildUsageOverview } from "../apps/desktop/shell/main/usage/usage-overview";
import { measure } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-usage-bench-"));
const { log } = createRecordedLog();
const database = createDatabase({ dataHome: home, resourcesDir: home, log });
const ledger = createUsageLedger(database, log);

const call: GenerationCallRecord = {
  ts: Date.now(),
  protocol: "openai-compatible",
  keyId: "k",
  modelId: "m",
  taskType: "extraction",
  stream: true,
  success: true,
  inputTokens: 9000,
  outputTokens: 800,
  totalTokens: 9800,
  latencyMs: 2000,
};
database.transaction(() => {
  for (let row = 0; row < 100_000; row++) ledger.insertUsageLog({ ...call, modelId: `m${row % 12}` });
});
const needs = {
  ledger,
  log,
  readModelConfig: () => ({ keys: [] }),
  readUserPreferences: () => ({ ...DEFAULT_USER_PREFERENCES, budgetHardCny: 100 }),
};
const monthlyBudget = createMonthlyBudget(needs);

await measure("first budget check after the start, 100,000 calls this month", monthlyBudget.budgetGate, {
  rounds: 1,
  limitMs: 50,
});
await measure(
  "budget check after each further call",
  () => {
    ledger.insertUsageLog(call);
    monthlyBudget.budgetGate();
  },
  { rounds: 101, limitMs: 5 },
);
await measure("usage overview of 100,000 calls", () => buildUsageOverview({ ...needs, monthlyBudget }));

database.closeDb();
rmSync(home, { recursive: true });
