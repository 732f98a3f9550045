import type { SessionMaps, SessionStateFields } from "../../store/agent/session-state";
import type { AppStore } from "../../store/app-store";

/** What the store keeps by conversation and events alone write. */
type EventMaps = Omit<SessionMaps, "agentRunStates"> & Pick<SessionStateFields, "bgTasksByChildSession">;

/** Changes one entry of a map. The store stays as it is when the entry does. */
export function changeEntry<Name extends keyof EventMaps>(
  store: AppStore,
  name: Name,
  sessionId: string,
  change: (entry: EventMaps[Name][string] | undefined) => EventMaps[Name][string] | undefined,
): void {
  store.setState((state) => {
    // The compiler loses which entries belong to a name that it does not know.
    const entries = state[name] as Record<string, unknown> as Record<string, EventMaps[Name][string]>;
    const entry = entries[sessionId];
    const changed = change(entry);
    return changed === entry ? state : { [name]: { ...entries, [sessionId]: changed } };
  });
}
