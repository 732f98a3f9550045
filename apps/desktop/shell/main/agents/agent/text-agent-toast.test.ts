/*
 * Replaces `console.warn` with a spy, installs the listener over it and checks when the author is
 * notified.
 */
import { expect, it, vi } from "vitest";
import { installTextAgentDegradationEventFace } from "./text-agent-toast";

it("tells the author once that the text agent fell back, as soon as there is a window", () => {
  const written = vi.spyOn(console, "warn").mockReturnValue();
  const notify = vi.fn();
  let hasWindow = false;
  const remove = installTextAgentDegradationEventFace(notify, () => hasWindow);
  const warning = "[antigravity-cli] text agent produced a built-in tool step, repeating without it";

  // Matches, but there is no window yet, so the one notice is not used up.
  console.warn(warning);
  hasWindow = true;
  console.warn("[antigravity-cli] text agent started");
  expect(notify).not.toHaveBeenCalled();
  console.warn(warning);
  console.warn(warning);
  expect(notify.mock.calls).toEqual([[{ type: "cli:text-agent-fallback" }]]);
  // Each warning still reaches the console, whether it led to a notice or not.
  expect(written).toHaveBeenCalledTimes(4);

  remove();
  expect(console.warn).toBe(written);
});
