/*
 * Shows a node's tool calls as a list, in the order given: the translated label, the input summary
 * if there is one, and a mark for how the call ended.
 */
import type { ChainToolCall } from "@tessary/shared-contracts";
import { toolLabel } from "../../agent-panel/labels/tool-label";
import type { Lookup } from "../../locales/translate";
import styles from "./node-details.module.css";

/** What a node looked up. */
export function ToolRows({ tools, t }: { tools: readonly ChainToolCall[]; t: Lookup }) {
  // A node without calls gets no list element at all.
  if (tools.length === 0) return null;
  // A count of 0 still shows, as "✓ 0"; without a count, trimEnd leaves a bare "✓".
  return (
    <ul className={styles.tools}>
      {tools.map(({ toolName, inputSummary, status, resultCount }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: calls are only added at the end
        <li key={at}>
          <b>{toolLabel(toolName, t)}</b>
          {inputSummary && <span title={inputSummary}>{inputSummary}</span>}
          <i data-status={status}>{status === "ok" ? `✓ ${resultCount ?? ""}`.trimEnd() : "✗"}</i>
        </li>
      ))}
    </ul>
  );
}
