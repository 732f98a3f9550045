/** A piece of a streamed answer, in the order of its arrival. */
export interface GenerationDelta {
  type: "text" | "reasoning" | "tool";
  /** For "tool" a piece of the arguments' JSON text; empty on the piece that opens the call. */
  delta: string;
  /** Only on the piece that opens a tool call. */
  toolName?: string;
}

export type DeltaCallback = (delta: GenerationDelta) => void;

const callbackErrors = new WeakSet<object>();

/**
 * The one way in which a piece reaches the caller. What the caller's own code throws is marked, so that no layer
 * takes it for a failure of the provider and tries again.
 */
export function invokeOnDelta(onDelta: DeltaCallback, delta: GenerationDelta): void {
  try {
    onDelta(delta);
  } catch (thrown) {
    console.error("[model-protocols] onDelta callback threw (program error; rethrowing as-is)", thrown);
    const error = typeof thrown === "object" && thrown !== null ? thrown : new Error(String(thrown));
    callbackErrors.add(error);
    throw error;
  }
}

export function isDeltaCallbackError(error: unknown): boolean {
  return typeof error === "object" && error !== null && callbackErrors.has(error);
}
