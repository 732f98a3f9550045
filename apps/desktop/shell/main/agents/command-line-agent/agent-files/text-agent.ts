import {
  type AgyTextAgentDisableReply,
  type AgyTextAgentEnableReply,
  type AgyTextAgentStatusView,
  errorMessage,
  type ModelConfig,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import {
  createAgyTextAgentConsentStore,
  defaultTextAgentConsentFilePath,
  textAgentConsentEnabled,
} from "../consent/text-agent-consent";
import { TESSARY_TEXT_AGENT } from "./agent-definitions";
import { renderAgentMarkdown } from "./agent-markdown";
import { detectAgentNameShadowing } from "./shadowing";
import {
  reconcileTextAgentAtStartup,
  removeTextAgentFileIfOurs,
  resolveTextAgentFileState,
  textAgentFilePath,
  writeTextAgentFile,
} from "./text-agent-file";

export interface TextAgentNeeds {
  /** The author's own, where the program looks for agents. */
  home: string;
  readModelConfig(): Pick<ModelConfig, "keys">;
  log: Pick<Logger, "info" | "warn">;
}

export type TextAgent = ReturnType<typeof createTextAgent>;

const component = "agy-text-agent";

/** The agent that the command-line program is started as when it answers in plain text. */
export function createTextAgent({ home, readModelConfig, log }: TextAgentNeeds) {
  const consent = createAgyTextAgentConsentStore({ filePath: defaultTextAgentConsentFilePath(home), log });
  const markdown = renderAgentMarkdown(TESSARY_TEXT_AGENT);
  const path = textAgentFilePath(home);
  let isFallbackLogged = false;

  const isEnabled = () => textAgentConsentEnabled(consent.read());
  const isCliKeyPresent = (): boolean => {
    try {
      return readModelConfig().keys.some(({ protocol }) => protocol === "antigravity-cli");
    } catch {
      // Whoever needs the keys themselves reports why they cannot be read.
      return false;
    }
  };

  const buildTextAgentStatusView = (): AgyTextAgentStatusView => ({
    enabled: isEnabled(),
    cliKeyPresent: isCliKeyPresent(),
    fileState: resolveTextAgentFileState(home, markdown),
    shadowedBy: detectAgentNameShadowing(home, [TESSARY_TEXT_AGENT.name]),
    agentFilePath: path,
    consentFilePath: consent.filePath(),
  });

  /** Answers whether the work was done; the log says why it was not. */
  const succeeds = (work: () => unknown, warning: string): boolean => {
    try {
      work();
      return true;
    } catch (error) {
      log.warn({ component, err: errorMessage(error) }, warning);
      return false;
    }
  };

  return {
    buildTextAgentStatusView,

    /** Name of the agent, unless it is off or its file is not the current one. Nothing is written here. */
    resolveTextAgent(): string | undefined {
      if (!isCliKeyPresent() || !isEnabled()) return undefined;
      const state = resolveTextAgentFileState(home, markdown);
      if (state === "current") return TESSARY_TEXT_AGENT.name;
      if (!isFallbackLogged) {
        isFallbackLogged = true;
        log.warn(
          { component, state },
          "agy-text-agent: enabled but agent file not current — falling back to the no-agent lane (gamma hardening stays)",
        );
      }
      return undefined;
    },

    reconcileAtStartup: () =>
      reconcileTextAgentAtStartup({
        realHome: home,
        markdown,
        enabled: isEnabled() && isCliKeyPresent(),
        log: (message) => log.info({ component }, message),
      }),

    enable(): AgyTextAgentEnableReply {
      if (!succeeds(consent.clearDeclined, "agy-text-agent:enable consent store write failed")) {
        return { ok: false, error: "operation-failed" };
      }
      const written = writeTextAgentFile(home, markdown);
      if (!written.ok) {
        const { error, message } = written;
        log.warn({ component, error, message }, "agy-text-agent:enable agent file write failed");
        return { ok: false, error };
      }
      log.info({ component }, `文本 Agent 已开启并写入：${path}`);
      return { ok: true, view: buildTextAgentStatusView() };
    },

    disable(): AgyTextAgentDisableReply {
      const isDone =
        succeeds(consent.markDeclined, "agy-text-agent:disable consent store write failed") &&
        succeeds(() => removeTextAgentFileIfOurs(home), "agy-text-agent:disable agent file removal failed");
      return isDone ? { ok: true, view: buildTextAgentStatusView() } : { ok: false, error: "operation-failed" };
    },
  };
}
