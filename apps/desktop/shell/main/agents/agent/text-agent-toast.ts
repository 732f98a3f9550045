import type { ToolEvents } from "../../ground/channels/tool-events";

/** How the command-line driver's warning begins, and what it says when its text agent used a tool of its own. */
const TEXT_AGENT_DEGRADED_WARN_PREFIX = "[antigravity-cli] text agent ";
const TEXT_AGENT_DEGRADED_WARN_MARKER = "built-in tool step";

// The process has one console, and the author is told once.
let isInstalled = false;
let isAuthorTold = false;

/**
 * Tells the author, once, that the command-line text agent fell back to another way of working. Its driver knows no
 * window and only warns on the console, so the console is listened to. Answers how to stop that.
 */
export function installTextAgentDegradationEventFace(
  notify: ToolEvents["notifyUI"],
  hasWindowTargetForTextAgentToast: () => boolean,
): () => void {
  if (isInstalled) return () => undefined;
  isInstalled = true;
  const { warn } = console;
  console.warn = (...parts: unknown[]) => {
    warn.apply(console, parts);
    if (isAuthorTold || !tellsOfDegradation(parts[0]) || !hasWindowTargetForTextAgentToast()) return;
    isAuthorTold = true;
    notify({ type: "cli:text-agent-fallback" });
  };
  return () => {
    console.warn = warn;
    isInstalled = false;
  };
}

function tellsOfDegradation(warning: unknown): boolean {
  return (
    typeof warning === "string" &&
    warning.startsWith(TEXT_AGENT_DEGRADED_WARN_PREFIX) &&
    warning.includes(TEXT_AGENT_DEGRADED_WARN_MARKER)
  );
}
