import { errorMessage, type SceneGraph, validateSceneGraph } from "@tessary/shared-contracts";
import { useEffect, useSyncExternalStore } from "react";
import { type IssueIndex, indexIssuesByTarget } from "../agent-panel/patch-review/structure-issues";
import { useAppStore } from "../store/use-app-store";
import { keepEntries, useSceneGraph } from "./stored-structure";

const NO_ISSUES: IssueIndex = { node: new Map(), edge: new Map(), line: new Map() };

/** What was found last, and in which project. */
let found: { project: string | undefined; issues: IssueIndex } = { project: undefined, issues: NO_ISSUES };
let checked: SceneGraph | undefined;
let waiting = 0;
const listeners = new Set<() => void>();

/**
 * What is structurally wrong, by scene, edge and line; nothing while the overlay is off. A long work takes a while to check:
 * that is done once for the whole page, when the window has drawn the change, and until then the last findings stay.
 */
export function useSceneIssues(): IssueIndex {
  const graph = useSceneGraph();
  const isOn = useAppStore((state) => state.overlayToggles.validation);
  const project = useAppStore((state) => state.currentProject?.path);
  const latest = useSyncExternalStore(subscribe, () => found);
  useEffect(() => {
    if (graph && isOn) checkWhenIdle(graph, project);
  }, [graph, isOn, project]);
  return graph && isOn && latest.project === project ? latest.issues : NO_ISSUES;
}

function checkWhenIdle(graph: SceneGraph, project: string | undefined) {
  if (checked === graph) return;
  checked = graph;
  cancelIdleCallback(waiting);
  waiting = requestIdleCallback(
    () => {
      const issues = issuesOf(graph);
      // Drawing them takes as long again: the author gets a word in between.
      setTimeout(() => {
        found = { project, issues };
        for (const listener of listeners) listener();
      });
    },
    { timeout: 1000 },
  );
}

function issuesOf(graph: SceneGraph): IssueIndex {
  try {
    const { node, edge, line } = indexIssuesByTarget(validateSceneGraph(graph));
    const { issues } = found;
    return {
      node: keepEntries(issues.node, node),
      edge: keepEntries(issues.edge, edge),
      line: keepEntries(issues.line, line),
    };
  } catch (error) {
    // The stored scenes have not been parsed, and one that lacks a field cannot be judged.
    console.warn("[structure] the scene graph cannot be checked:", errorMessage(error));
    return NO_ISSUES;
  }
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}
