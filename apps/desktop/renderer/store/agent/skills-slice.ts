/*
 * Keeps the open project's skills in the store. Each finished load replaces list and error
 * together, so that a failure shows its message beside an empty list.
 */
import { errorMessage, type SkillListEntry } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { createLatestRequest } from "../latest-request";

export interface AgentSkillSlice {
  /** What the leader can do in the project. Stays until the next load. */
  agentSkills: SkillListEntry[];
  agentSkillError: string | null;
  loadAgentSkills(): Promise<void>;
}

export const createAgentSkillSlice: CreateSlice<AgentSkillSlice> = (set, get, desktop) => {
  const loads = createLatestRequest();

  return {
    agentSkills: [],
    agentSkillError: null,

    async loadAgentSkills() {
      const path = get().currentProject?.path;
      if (!path) {
        // A load still under way would otherwise refill what is emptied here.
        loads.supersede();
        set({ agentSkills: [], agentSkillError: null });
        return;
      }
      await loads.restart(path, async (isNewest) => {
        try {
          const agentSkills = await desktop.listAgentSkills(path);
          // Success and failure both ask first, so that an overtaken answer changes neither field.
          if (isNewest()) set({ agentSkills, agentSkillError: null });
        } catch (error) {
          if (isNewest()) set({ agentSkills: [], agentSkillError: errorMessage(error) });
        }
      });
    },
  };
};
