import { userPreferencesSchema } from "@tessary/shared-contracts";
import { expect, test } from "vitest";

test("every preference can be changed in the settings", () => {
  const pages = import.meta.glob<string>(["../**/*.tsx", "!../**/*.test.tsx"], {
    query: "?raw",
    import: "default",
    eager: true,
  });
  const written = Object.values(pages).join("\n");
  const unreachable = Object.keys(userPreferencesSchema.shape).filter((name) => !written.includes(name));
  // The address of another source of updates is only written into the file.
  expect(unreachable).toEqual(["updateManifestUrl"]);
});
