/*
 * Binds the runtime's parts to the calls that start child agents. The two awaited calls cut the
 * dispatch result down to its content, while the background call hands back whatever it gets
 * without waiting for the child.
 */
import type { Delegation, RuntimeParts } from "../runtime/runtime-parts";
import { runSubagentBackground } from "./background-child";
import { dispatchChildAgent, runChildAgentWithExplicitSystem } from "./child-by-role";
import { tetherTo } from "./run-child";
import { createSkillHooks } from "./skill-steps";

/** How the leader, its tools and its skills hand work to child agents. */
export function createDelegation(parts: RuntimeParts): Delegation {
  return {
    async runSubagent(parentSessionId, role, prompt, options = {}) {
      const { content } = await dispatchChildAgent(parts, parentSessionId, role, prompt, options);
      return { content };
    },

    async runAgentWithExplicitSystem(parentSessionId, role, variables, options = {}) {
      const { allowedTools } = options;
      // What the child is asked travels in `variables`, which `complete` passes on, so the
      // dispatch prompt stays empty.
      const { result } = await parts.subagents.dispatch({
        parentSessionId,
        role,
        prompt: "",
        // `tetherTo` returns only the signal, the depth and the emitter, so `allowedTools` has to
        // go along separately.
        complete: (child) =>
          runChildAgentWithExplicitSystem(parts, child, variables, { ...tetherTo(options), allowedTools }),
      });
      return { content: result.content };
    },

    runSubagentBackground: (...task) => runSubagentBackground(parts, ...task),

    skillHooks: createSkillHooks(parts),
  };
}
