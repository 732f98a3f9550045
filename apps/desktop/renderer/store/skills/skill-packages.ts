/*
 * Keeps the list of skill packages for the agent settings and switches packages or single skills
 * on and off through the main process. Loading replaces the whole list, while a switch waits for
 * the main process and then patches the one matching entry, so the list is not fetched again.
 */
import { errorMessage, type SkillPackageEntry } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { stillOpen } from "../project/still-open";

export interface AgentSettingsSlice {
  skillPackages: SkillPackageEntry[];
  skillPackagesLoading: boolean;
  loadSkillPackages(): Promise<void>;
  /** Both switches reject when the main process refuses, and then change nothing. */
  toggleSkillPackage(name: string, enabled: boolean): Promise<void>;
  toggleSkill(packageName: string, skillName: string, enabled: boolean): Promise<void>;
}

export const createAgentSettingsSlice: CreateSlice<AgentSettingsSlice> = (set, get, desktop) => {
  // Builds a new list and leaves the other entries as the same objects; a name that is not in the
  // list changes nothing.
  const changePackage = (name: string, change: (entry: SkillPackageEntry) => SkillPackageEntry) =>
    set(({ skillPackages }) => ({
      skillPackages: skillPackages.map((entry) => (entry.name === name ? change(entry) : entry)),
    }));

  return {
    skillPackages: [],
    skillPackagesLoading: false,

    async loadSkillPackages() {
      // Taken before the wait, so that an answer arriving after the project has changed is dropped
      // instead of shown in the wrong one.
      const isStillOpen = stillOpen(get);
      set({ skillPackagesLoading: true });
      try {
        const skillPackages = await desktop.listSkillPackages(get().currentProject?.path ?? "");
        if (isStillOpen()) set({ skillPackages });
      } catch (error) {
        // A failed load is only logged, and the previous list stays.
        console.warn("[loadSkillPackages]", errorMessage(error));
      } finally {
        set({ skillPackagesLoading: false });
      }
    },

    async toggleSkillPackage(name, enabled) {
      // Awaited before the list is touched: a rejection leaves here, and the entry keeps its old
      // state.
      await desktop.setPackageEnabled(name, enabled);
      changePackage(name, (entry) => ({ ...entry, enabled }));
    },

    async toggleSkill(packageName, skillName, enabled) {
      await desktop.setSkillEnabled(packageName, skillName, enabled);
      changePackage(packageName, (entry) => ({
        ...entry,
        skills: entry.skills.map((skill) => (skill.name === skillName ? { ...skill, enabled } : skill)),
      }));
    },
  };
};
