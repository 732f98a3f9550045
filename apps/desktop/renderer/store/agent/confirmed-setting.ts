import type { GetState, SetState } from "../create-slice";
import { stillOpen } from "../project/still-open";
import { createQueue } from "../queue";
import type { SessionModeFields } from "./session-state";
import { storeModes } from "./stored-modes";

/** One or more modes that are changed, confirmed and taken back together. */
type Modes = Partial<SessionModeFields>;

export interface ConfirmedSetting<Value extends Modes> {
  /** Shows the value at once, and takes it back when the main process refuses it. */
  change(value: Value, send: (sessionId: string, projectPath: string) => Promise<{ ok: boolean }>): void;
  /** The main process holds this value for the session; without one, the next session gets it. */
  confirm(value: Value, sessionId: string | null): void;
  /** What is under way may no longer be taken back. */
  supersede(): void;
}

/** `failureKey` names the text that tells of a refusal. */
export function createConfirmedSetting<Value extends Modes>(
  { get, set }: { get: GetState; set: SetState },
  initial: Value,
  failureKey: string,
): ConfirmedSetting<Value> {
  const queue = createQueue();
  let confirmed: { value: Value; sessionId: string | null } = { value: initial, sessionId: null };
  let newestChange = 0;

  function show(value: Value, error?: { agentError: string }) {
    storeModes(value);
    set({ ...value, ...error });
  }

  function shown(): Value {
    const state = get();
    const keys = Object.keys(initial) as (keyof SessionModeFields)[];
    return Object.fromEntries(keys.map((key) => [key, state[key]])) as Value;
  }

  return {
    change(value, send) {
      const { activeSessionRunning, agentSessionId: sessionId, currentProject } = get();
      // The first message is creating the session, with the values that it was sent with.
      if (activeSessionRunning && !sessionId) return;
      const before = shown();
      show(value);
      if (!sessionId || !currentProject) {
        confirmed = { value, sessionId: null };
        return;
      }
      if (confirmed.sessionId !== sessionId) confirmed = { value: before, sessionId };

      newestChange += 1;
      const own = newestChange;
      const isStillOpen = stillOpen(get);
      const isInView = () => isStillOpen() && get().agentSessionId === sessionId;
      void queue(async () => {
        if (!isInView()) return;
        const isAccepted = await send(sessionId, currentProject.path).then(
          ({ ok }) => ok,
          () => false,
        );
        if (!isInView()) return;
        if (isAccepted) confirmed = { value, sessionId };
        else if (own === newestChange) show(confirmed.value, { agentError: failureKey });
      });
    },

    confirm(value, sessionId) {
      confirmed = { value, sessionId };
    },

    supersede() {
      newestChange += 1;
    },
  };
}
