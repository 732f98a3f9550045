import { type DeltaCallback, endlessAnswer, LONGEST_ANSWER } from "@tessary/model-protocols";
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

/**
 * Reads the output of one turn: passes the text on, logs what is worth it, and leaves the tool steps to the caller. The
 * agent writes much faster than anybody reads, so what comes in one turn of the event loop is passed on as one piece.
 */
export function followStream({ label, onDelta, warn, info }: StreamListeners) {
  let accumulator: CliTurnAccumulator = createCliTurnAccumulator();
  const unknownTypes = new Set<string>();
  let gathered = "";

  function pass(): void {
    if (!gathered) return;
    const delta = gathered;
    gathered = "";
    try {
      onDelta?.({ type: "text", delta });
    } catch (error) {
      warn?.(
        `${label} onDelta consumer threw (ignored; final text comes from the result event): ${errorMessage(error)}`,
      );
    }
  }

  function gather(delta: string): void {
    if (!gathered) setImmediate(pass);
    gathered += delta;
    if (accumulator.text.length > LONGEST_ANSWER) throw endlessAnswer();
  }

  function note({ init, unknownEvent }: LineEffect): void {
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
    /** Fails when the answer has no end. */
    take(line: string): LineEffect {
      const applied = applyCliLine(accumulator, line);
      accumulator = applied.accumulator;
      const { effect = {} } = applied;
      if (effect.textDelta) gather(effect.textDelta);
      else pass();
      note(effect);
      return effect;
    },
    /** Passes on what is left, before the caller hears how the turn ended. */
    end: pass,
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
