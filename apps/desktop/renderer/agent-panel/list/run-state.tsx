import { errorMessage } from "@tessary/shared-contracts";
import { Dots } from "../../kit/dots";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { showBusyToast } from "../../store/agent/busy-toast";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { modelDisplayName } from "../labels/model-label";
import { EMPTY_BRIDGE_NOTICES, EMPTY_NOTICES } from "../records";
import { parseChainBusyError } from "../run-busy";
import { ChainRunCard } from "./chain-run-card";
import { chosenChainRun } from "./chosen-chain-run";
import { BridgeNoticeStrip, ModelFallbackNoticeStrip } from "./notice-strips";
import { RunError } from "./run-error";
import styles from "./run-state.module.css";

interface RunStateProps {
  loading: boolean;
  /** An answer is being written. */
  isStreaming: boolean;
  error: string | null;
  /** What a retry sends; without it nothing can be retried. */
  retryText: string | undefined;
}

/** What stands below the messages: the chapter run, what happened on the way, who answers, and what went wrong. */
export function RunState({ loading, isStreaming, error, retryText }: RunStateProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const retry = retryText ? () => void useAppStore.getState().sendAgentMessage(retryText) : undefined;
  const isGenerating = loading || isStreaming;
  return (
    <>
      <ProjectChainRun onRetry={retry} />
      <RunNotices isGenerating={isGenerating} />
      {isGenerating && (
        <div className={styles.now}>
          <ActiveModel />
          {loading && !isStreaming && <Dots label={t("agent.generating")} />}
        </div>
      )}
      {error && <RunError error={error} onRetry={retry} t={t} />}
    </>
  );
}

function ProjectChainRun({ onRetry }: { onRetry: (() => void) | undefined }) {
  const run = useAppStore(chosenChainRun);
  const awaitsReview = useAppStore(
    ({ agentSessionId, pausedReviewBySession }) => !!agentSessionId && !!pausedReviewBySession[agentSessionId],
  );
  if (!run) return null;
  const canResume = run.status === "paused" && !awaitsReview;
  return (
    <ChainRunCard
      run={run}
      onRetry={onRetry}
      onResume={canResume ? () => void resumeChain(run.sessionId) : undefined}
    />
  );
}

/** The card follows the run's own events: here only a refusal has something to say. */
async function resumeChain(sessionId: string): Promise<void> {
  const { currentProject } = useAppStore.getState();
  if (!currentProject) return;
  const tell = (reason: string) => useToastStore.getState().showToast(`链段续跑失败: ${reason}`, "error");
  try {
    const answer = await useAppStore.desktop.resumeChapterChain({
      projectPath: currentProject.path,
      sessionId,
      action: "continue",
    });
    if (answer.status !== "error") return;
    const busy = parseChainBusyError(answer.errors);
    if (busy) showBusyToast(useAppStore.getState, busy);
    else tell((answer.errors ?? []).join("; "));
  } catch (error) {
    tell(errorMessage(error));
  }
}

function RunNotices({ isGenerating }: { isGenerating: boolean }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sessionId = useAppStore((state) => state.agentSessionId) ?? "";
  const fallbacks = useAppStore((state) => state.modelFallbackNotices[sessionId] ?? EMPTY_NOTICES);
  const bridge = useAppStore((state) => state.bridgeNoticesBySession[sessionId] ?? EMPTY_BRIDGE_NOTICES);
  const hasSucceeded = useAppStore((state) => state.runOutcomeBySession[sessionId] === "ok") && !isGenerating;
  const modelConfig = useAppStore((state) => state.modelConfig);
  return (
    <>
      {fallbacks.length > 0 && (
        <div className={styles.notices}>
          {fallbacks.map((notice) => (
            <ModelFallbackNoticeStrip key={notice.id} notice={notice} t={t} modelConfig={modelConfig} />
          ))}
        </div>
      )}
      {bridge.length > 0 && (
        <div className={styles.notices} data-settled={hasSucceeded || undefined}>
          {bridge.map((notice) => (
            <BridgeNoticeStrip key={notice.id} notice={notice} t={t} />
          ))}
          {hasSucceeded && (
            <p className={styles.outcome}>
              <Icon name="check_circle" small />
              {t("agent.bridgeNoticeTurnSettledOk")}
            </p>
          )}
        </div>
      )}
    </>
  );
}

/** Who answers: the model that the run has told of, else the one that is set for conversations. */
function ActiveModel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const active = useAppStore((state) => state.activeModelBySession[state.agentSessionId ?? ""]);
  const modelConfig = useAppStore((state) => state.modelConfig);
  const dialogue = modelConfig.taskModels?.dialogue;
  const model = active ?? (dialogue?.keyId && dialogue.modelId ? dialogue : undefined);
  return (
    <p className={styles.model}>
      <Icon name="neurology" small />
      {t("agent.currentModel")}
      <span>{model ? modelDisplayName(modelConfig, model) : t("agent.modelAuto")}</span>
    </p>
  );
}
