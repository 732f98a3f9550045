import type { DeltaCallback } from "@tessary/model-protocols";
import { errorMessage } from "@tessary/shared-contracts";
import {
  applyCliLine,
  type CliTurnAccumulator,
  createCliTurnAccumulator,
  finishCliTurn,
  type LineEffect,
} from "./read-stream";
import { mapCliUsage } from "./stream-usage";

export interface StreamListeners {
  /** With it every log message begins. */
  label: string;
  onDelta?: DeltaCallback;
  warn?: (message: string) => void;
  info?: (message: string) => void;
}

/** Reads the output of one turn: passes the text on, logs what is worth it, and leaves the tool steps to the caller. */
export function followStream({ label, onDelta, warn, info }: StreamListeners) {
  let accumulator: CliTurnAccumulator = createCliTurnAccumulator();
  const unknownTypes = new Set<string>();

  function pass(delta: string): void {
    try {
      onDelta?.({ type: "text", delta });
    } catch (error) {
      warn?.(
        `${label} onDelta consumer threw (ignored; final text comes from the result event): ${errorMessage(error)}`,
      );
    }
  }

  function note({ textDelta, init, unknownEvent }: LineEffect): void {
    if (textDelta) pass(textDelta);
    if (init) {
      const known = [
        init.model !== undefined && `model=${init.model}`,
        init.permissionMode !== undefined && `permission_mode=${init.permissionMode}`,
        init.toolsCount !== undefined && `tools=${init.toolsCount}`,
      ];
      info?.(`${label} process init: ${known.filter(Boolean).join(" ")}`);
    }
    if (unknownEvent && !unknownTypes.has(unknownEvent.type)) {
      unknownTypes.add(unknownEvent.type);
      warn?.(`${label} unknown stream event type '${unknownEvent.type}' ignored`);
    }
  }

  return {
    take(line: string): LineEffect {
      const applied = applyCliLine(accumulator, line);
      accumulator = applied.accumulator;
      const { effect = {} } = applied;
      note(effect);
      return effect;
    },
    outcome: () => finishCliTurn(accumulator),
    /** Absent when the agent reported none. */
    usage: () => (accumulator.sawStepUsage ? mapCliUsage(accumulator.stepUsageSum) : undefined),
    /** The last result in full, also where the outcome leaves out what it denied. */
    result: () => accumulator.result,
    /** Forgets what has arrived, for a result that is not the turn's own. */
    startAfresh() {
      accumulator = createCliTurnAccumulator();
    },
  };
}
