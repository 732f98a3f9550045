import { errorMessage, type SceneGraph, type SceneGraphIssue, sceneGraphFindings } from "@tessary/shared-contracts";
import { useEffect, useSyncExternalStore } from "react";
import { type IssueIndex, indexIssuesByTarget } from "../agent-panel/patch-review/structure-issues";
import { useAppStore } from "../store/use-app-store";
import { keepEntries, useSceneGraph } from "./stored-structure";

const NO_ISSUES: IssueIndex = { node: new Map(), edge: new Map(), line: new Map() };

/** What was found last, and in which project. */
let found: { project: string | undefined; issues: IssueIndex } = { project: undefined, issues: NO_ISSUES };
let checked: SceneGraph | undefined;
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
    if (graph && isOn) void checkWhenIdle(graph, project);
  }, [graph, isOn, project]);
  return graph && isOn && latest.project === project ? latest.issues : NO_ISSUES;
}

/** Check by check, and the drawing apart from them: the author gets a word in between. */
async function checkWhenIdle(graph: SceneGraph, project: string | undefined) {
  if (checked === graph) return;
  checked = graph;
  const issues: SceneGraphIssue[] = [];
  try {
    const findings = sceneGraphFindings(graph);
    for (let step = await idleStep(findings); !step.done; step = await idleStep(findings)) {
      if (checked !== graph) return;
      issues.push(...step.value);
    }
  } catch (error) {
    // The stored scenes have not been parsed, and one that lacks a field cannot be judged.
    console.warn("[structure] the scene graph cannot be checked:", errorMessage(error));
    issues.length = 0;
  }
  if (checked !== graph) return;
  found = { project, issues: indexLikeBefore(issues) };
  for (const listener of listeners) listener();
}

const idleStep = async (findings: ReturnType<typeof sceneGraphFindings>) => {
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 }));
  return findings.next();
};

function indexLikeBefore(issues: readonly SceneGraphIssue[]): IssueIndex {
  const { node, edge, line } = indexIssuesByTarget(issues);
  const { issues: known } = found;
  return {
    node: keepEntries(known.node, node),
    edge: keepEntries(known.edge, edge),
    line: keepEntries(known.line, line),
  };
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}
