/*
 * Times the budget check and the usage overview over a ledger of 100,000 calls in a real database.
 * Model settings with hundreds of priced models and a budget limit are written first, because the
 * check and the overview read them through `needs`. One `monthlyBudget` serves all three
 * measurements, so the first check has to be its very first use.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform } from "@tessary/desktop-host";
import type { GenerationCallRecord } from "@tessary/model-protocols";
import { DEFAULT_USER_PREFERENCES } from "@tessary/shared-contracts";
import { createPreferencesFile } from "../apps/desktop/shell/main/application/user-preferences/preferences-file";
import { createDatabase } from "../apps/desktop/shell/main/ground/database/connection";
import { createModelSettings } from "../apps/desktop/shell/main/models/model-settings/model-config";
import { createUsageLedger } from "../apps/desktop/shell/main/models/usage/ledger-store";
import { createMonthlyBudget } from "../apps/desktop/shell/main/models/usage/monthly-budget";
import { buildUsageOverview } from "../apps/desktop/shell/main/models/usage/usage-overview";
import { createRecordedLog } from "../tests/support/recorded-log";
import { measure } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-usage-bench-"));
const { log } = createRecordedLog();
const database = createDatabase({ dataHome: home, resourcesDir: home, log });
const ledger = createUsageLedger(database, log);

/**
 * The current time puts all the calls into the running month, which is the one the budget is
 * about.
 */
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
// The calls are spread over the models m0 to m11, which the key `k` below lists with prices. One
// transaction spares a commit for each row.
database.transaction(() => {
  for (let row = 0; row < 100_000; row++) ledger.insertUsageLog({ ...call, modelId: `m${row % 12}` });
});

// A relay offers hundreds of models, and its whole list is stored with the key.
const { credentials } = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home } });
const { readModelConfig, writeModelConfig } = createModelSettings({ home, credentials, log });
// Four keys with 100 models each make 400 entries to look through.
writeModelConfig({
  keys: ["k", "relay", "house", "spare"].map((id) => ({
    id,
    name: id,
    protocol: "openai-compatible",
    baseUrl: "https://models.example",
    apiKey: "secret",
    models: Array.from({ length: 100 }, (_, model) => ({
      id: `m${model}`,
      alias: `m${model}`,
      capability: "text",
      enabled: true,
      pricing: { inputPerMillion: 2, outputPerMillion: 8 },
    })),
  })),
});
const { readUserPreferences, writeUserPreferences } = createPreferencesFile(home, log);
// High enough to stay out of reach. At the listed prices a call costs 9,000 × 2 / 1,000,000 + 800
// × 8 / 1,000,000 = 0.0244, so 100,000 calls come to about 2,440.
writeUserPreferences({ ...DEFAULT_USER_PREFERENCES, budgetHardCny: 1_000_000 });
const needs = { ledger, log, readModelConfig, readUserPreferences };
const monthlyBudget = createMonthlyBudget(needs);

// A single round, because a second check would no longer be the first after the start.
await measure("first budget check after the start, 100,000 calls this month", monthlyBudget.budgetGate, {
  rounds: 1,
  limitMs: 50,
});
await measure(
  "budget check after each further call",
  () => {
    // A new call before each check, so the check cannot simply repeat an answer for an unchanged
    // ledger. The time includes this insert.
    ledger.insertUsageLog(call);
    monthlyBudget.budgetGate();
  },
  { rounds: 101, limitMs: 5 },
);
await measure("usage overview of 100,000 calls", () => buildUsageOverview({ ...needs, monthlyBudget }));

// Closed before its folder is removed, as some systems hold on to open files.
database.closeDb();
rmSync(home, { recursive: true });
