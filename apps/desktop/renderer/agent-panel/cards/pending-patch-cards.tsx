import { useMemo } from "react";
import { useAppStore } from "../../store/use-app-store";
import type { ToolResultView } from "../labels/tool-summary";
import { settledMessages } from "../settled-messages";
import styles from "./card.module.css";
import { AuthorProfilePatchCard, SettingMdPatchCard } from "./patch-card";
import { pendingAuthorProfilePatchResults, pendingSettingMdPatchResults } from "./patch-outcome";

/** The patches of the conversation in view that wait for the author. Once answered they stand in the conversation. */
export function PendingPatchCards() {
  const settled = useAppStore((state) => settledMessages(state.agentMessages));
  const settingOutcomes = useAppStore((state) => state.resolvedSettingMdPatches);
  const profileOutcomes = useAppStore((state) => state.resolvedAuthorProfilePatches);
  const settings = useMemo(() => pendingSettingMdPatchResults(settled, settingOutcomes), [settled, settingOutcomes]);
  const profiles = useMemo(
    () => pendingAuthorProfilePatchResults(settled, profileOutcomes),
    [settled, profileOutcomes],
  );
  if (settings.length + profiles.length === 0) return null;
  return (
    <div className={styles.pending}>
      {settings.map((result, at) => (
        <SettingMdPatchCard key={keyOf(result, at)} result={result} />
      ))}
      {profiles.map((result, at) => (
        <AuthorProfilePatchCard key={keyOf(result, at)} result={result} />
      ))}
    </div>
  );
}

const keyOf = ({ toolCallId }: ToolResultView, at: number): string => `${toolCallId ?? ""}-${at}`;
