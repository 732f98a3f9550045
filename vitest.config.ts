import { defineConfig } from "vitest/config";
import { interfaceTexts } from "./scripts/build/interface-texts.mjs";

/**
 * Real browsers, databases and dialogs take their time on a busy machine. These limits end only what hangs. Where a change
 * is judged, a test that a full machine has upset gets another try; on an engineer's machine it fails at once.
 */
const patience = {
  retry: process.env.CI ? 2 : 0,
  setupFiles: "tests/support/patience.ts",
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 20_000 } },
};

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [interfaceTexts],
        test: {
          name: "unit",
          include: ["packages/**/*.test.{ts,tsx}", "apps/**/*.test.{ts,tsx}", "tests/support/**/*.test.ts"],
          ...patience,
          setupFiles: [patience.setupFiles, "tests/support/page-without-layout.ts"],
        },
      },
      {
        test: {
          name: "end-to-end",
          include: ["tests/end-to-end/**/*.test.ts"],
          globalSetup: "scripts/build/build-what-changed.mjs",
          // After the unit tests: the real application wants the machine to itself.
          sequence: { groupOrder: 1 },
          fileParallelism: false,
          ...patience,
        },
      },
    ],
  },
});
