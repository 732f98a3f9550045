/*
 * Draws the one-line strips that tell of events during a run: reports from the bridge, and one
 * model giving way to another. A bridge report's kind picks an icon, a text key and a tone from a
 * table. A fallback's two models are looked up in the model config, and its reason becomes a label
 * before all three fill the translated sentence. Either strip adds a small suffix, the tool or the
 * worker, only if the notice carries one.
 */
import { fallbackKind, fallbackKindLabelKey, type RedactedModelConfig } from "@tessary/shared-contracts";
import { Icon, type IconName } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { modelDisplayName } from "../labels/model-label";
import { textOr } from "../labels/text-or";
import { toolLabel } from "../labels/tool-label";
import type { BridgeNotice, ModelFallbackNotice } from "../records";
import styles from "./notice-strips.module.css";

interface BridgeNoticePresentation {
  icon: IconName;
  key: string;
  /** "warn": the turn may have lost something. */
  tone: "neutral" | "warn";
}

/**
 * Being a Map, it finds only the kinds entered here: a kind named "constructor" misses, as it
 * would not on a plain object.
 */
const BRIDGE_NOTICE_PRESENTATION: ReadonlyMap<string, BridgeNoticePresentation> = new Map<
  string,
  BridgeNoticePresentation
>([
  ["sendback", { icon: "replay", key: "agent.bridgeNoticeSendback", tone: "neutral" }],
  ["sendback-missed", { icon: "warning", key: "agent.bridgeNoticeSendbackMissed", tone: "warn" }],
  ["soft-denied", { icon: "gpp_maybe", key: "agent.bridgeNoticeSoftDenied", tone: "warn" }],
  ["builtin-tool-started", { icon: "open_in_new", key: "agent.bridgeNoticeBuiltinTool", tone: "warn" }],
  ["builtin-tool-denied", { icon: "block", key: "agent.bridgeNoticeBuiltinToolDenied", tone: "warn" }],
]);

const UNKNOWN_BRIDGE_NOTICE_PRESENTATION: BridgeNoticePresentation = {
  icon: "info",
  key: "agent.bridgeNoticeUnknown",
  tone: "neutral",
};

/**
 * Takes any string and always gives a presentation: "sendback-missed" gets the warning icon and
 * the "warn" tone, while a kind outside the table gets "info" and stays neutral.
 */
export const bridgeNoticePresentationOf = (kind: string): BridgeNoticePresentation =>
  BRIDGE_NOTICE_PRESENTATION.get(kind) ?? UNKNOWN_BRIDGE_NOTICE_PRESENTATION;

/** Something that the command-line agent's bridge tells of the turn. */
export function BridgeNoticeStrip({ notice: { notice, toolName }, t }: { notice: BridgeNotice; t: Lookup }) {
  const { icon, key, tone } = bridgeNoticePresentationOf(notice);
  return (
    <p className={styles.strip} role="status" data-tone={tone}>
      <Icon name={icon} small />
      <span>
        {t(key)}
        {toolName && <small> · {toolLabel(toolName, t)}</small>}
      </span>
    </p>
  );
}

interface ModelFallbackNoticeStripProps {
  notice: ModelFallbackNotice;
  t: Lookup;
  modelConfig: RedactedModelConfig;
}

/** One model failed and another took over. */
export function ModelFallbackNoticeStrip({ notice, t, modelConfig }: ModelFallbackNoticeStripProps) {
  const names = {
    from: modelDisplayName(modelConfig, notice.from),
    to: modelDisplayName(modelConfig, notice.to),
    reason: fallbackReasonLabel(notice.reason, t),
  };
  return (
    <p className={styles.strip} role="status" data-tone="neutral">
      <Icon name="swap_horiz" small />
      <span>
        {t("agent.modelFallbackNotice", names)}
        {notice.worker && <small> · {workerName(notice.worker, t)}</small>}
      </span>
    </p>
  );
}

/** Never the provider's own words, unless they are all there is. */
export const fallbackReasonLabel = (reason: string, t: Lookup): string =>
  textOr(fallbackKind(reason), fallbackKindLabelKey(reason), t) || reason;

function workerName(id: string, t: Lookup): string {
  // A translation equal to its own key is taken as missing. If "agent.role.x" comes back
  // unchanged, the key becomes "chain.node.x" instead; the id goes to textOr along with whichever
  // key was chosen.
  const role = `agent.role.${id}`;
  return textOr(id, t(role) === role ? `chain.node.${id}` : role, t);
}
