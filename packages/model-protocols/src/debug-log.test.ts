/*
 * Checks that conversation summaries for the log stay small even with megabytes of picture data.
 */
import { expect, test } from "vitest";
import { summarizeMessagesForLog } from "./debug-log";

test("a log shows how a conversation begins, never a whole chapter or picture", () => {
  const picture = { b64Json: "A".repeat(5_000_000), mimeType: "image/png" };
  const summary = summarizeMessagesForLog([
    { role: "system", content: "写".repeat(5000) },
    { role: "user", content: [{ type: "image", image: picture }] },
    { role: "assistant", content: "好" },
  ]);
  // 5000 characters less the cap of 2000 leave 3000, and the third message is only counted.
  expect(summary).toMatchObject([{ content: `${"写".repeat(2000)}…(+3000 chars)` }, { role: "user" }, { omitted: 1 }]);
  expect(JSON.stringify(summary).length).toBeLessThan(5000);
});
