import { applySceneGraphActions } from "../scene-graph/scene-actions";
import { type SceneGraphIssue, sceneTargets } from "../scene-graph/scene-issues";
import type { SceneGraph } from "../scene-graph/scene-records";
import { validateSceneGraph } from "../scene-graph/structure-checks";
import type { PromiseAction } from "../story-ledgers/promise-records";
import type { AtomicEditOp } from "./edit-operations";
import { type AtomicEditContext, expandAtomicEditOp } from "./expand-edit";

export interface AtomicEditCheck {
  valid: boolean;
  /** What the edits would bring in, beyond what is wrong with the story already. */
  newIssues: SceneGraphIssue[];
  blockingIssues: SceneGraphIssue[];
}

/** Tries the edits on a copy of the graph. They may be applied when they bring in no new error. */
export function validateAtomicEditOps(edits: readonly AtomicEditOp[], context: AtomicEditContext): AtomicEditCheck {
  const expansions = edits.map((edit) => expandAtomicEditOp(edit, context));
  const projected = applySceneGraphActions(
    context.sceneGraph,
    expansions.flatMap(({ sceneGraphActions }) => sceneGraphActions),
  );
  const known = new Set(validateSceneGraph(context.sceneGraph).map(issueKey));
  const newIssues = [
    ...validateSceneGraph(projected).filter((issue) => !known.has(issueKey(issue))),
    ...validatePromiseActions(
      expansions.flatMap(({ promiseActions }) => promiseActions),
      projected,
    ),
  ];
  const blockingIssues = newIssues.filter(({ severity }) => severity === "error");
  return { valid: blockingIssues.length === 0, newIssues, blockingIssues };
}

/** Finds promises that one batch registers twice, and beats in scenes that the graph does not have. */
export function validatePromiseActions(actions: readonly PromiseAction[], sceneGraph: SceneGraph): SceneGraphIssue[] {
  const registrations = new Map<string, number>();
  for (const action of actions) {
    if (action.type !== "add_promise") continue;
    registrations.set(action.promise.id, (registrations.get(action.promise.id) ?? 0) + 1);
  }
  const issues = [...registrations]
    .filter(([, count]) => count > 1)
    .map(([id, count]) =>
      promiseError(
        "promise-duplicate-id",
        id,
        `批次内多个 add_promise 登记同一 promise id "${id}"（${count} 次），后者覆盖前者`,
      ),
    );

  const sceneIds = new Set(sceneGraph.nodes.map((scene) => scene.id));
  for (const action of actions) {
    if (action.type === "add_promise" && action.firstBeat && !sceneIds.has(action.firstBeat.sceneRef)) {
      const { sceneRef } = action.firstBeat;
      const message = `promise plant beat 指向不存在的场景 "${sceneRef}"`;
      issues.push(promiseError("promise-dangling-sceneref", sceneRef, message));
    }
    if (action.type === "add_beat" && !sceneIds.has(action.beat.sceneRef)) {
      const { sceneRef } = action.beat;
      issues.push(promiseError("promise-dangling-sceneref", sceneRef, `promise beat 指向不存在的场景 "${sceneRef}"`));
    }
  }
  return issues;
}

/** Tells whether two findings are about the same thing, however they are worded. */
export function issueKey({ severity, code, targets }: SceneGraphIssue): string {
  const named = targets.map(({ kind, id }) => `${kind}:${id}`).sort();
  return `${severity}|${code}|${named.join(",")}`;
}

function promiseError(code: string, id: string, message: string): SceneGraphIssue {
  return { code, severity: "error", message, targets: sceneTargets([id]) };
}
