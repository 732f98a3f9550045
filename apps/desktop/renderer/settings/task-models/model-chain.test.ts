/*
 * Checks that an assignment survives the way into a chain and back, and that drafts and thinking
 * policies stay with their own model while the chain is edited.
 */
import { expect, it } from "vitest";
import { assignmentOf, chainOf, draftsOf, swapped, withPolicy } from "./model-chain";

const ref = (modelId: string) => ({ keyId: "k", modelId });
const assignment = {
  ...ref("own"),
  thinking: "high" as const,
  fallbacks: [ref("first"), ref("second"), ref("third")],
};

it("keeps what is being typed with its model when others move or go", () => {
  const chain = chainOf(assignment, [undefined, undefined, undefined, "40"]);
  expect(assignmentOf(chain)).toEqual(assignment);
  // The draft "40" belongs to the model at index 3; with index 1 gone it has to stand at index 2.
  expect(draftsOf(chain.toSpliced(1, 1))).toEqual([undefined, undefined, "40"]);
  const moved = swapped(chain, 3, 2);
  expect(moved.map(({ choice, draft }) => [choice.modelId, draft])).toEqual([
    ["own", undefined],
    ["first", undefined],
    ["third", "40"],
    ["second", undefined],
  ]);
});

it("changes how the slot's own model thinks without touching who takes over", () => {
  const [own, ...fallbacks] = chainOf(assignment, []);
  const changed = own && assignmentOf([withPolicy(own, { thinkingCustom: "xhigh" }), ...fallbacks]);
  // The stored level `high` must vanish as `xhigh` comes in: `withPolicy` strips both thinking
  // fields before it sets the new policy.
  expect(changed).toEqual({ ...ref("own"), thinkingCustom: "xhigh", fallbacks: assignment.fallbacks });
  expect(own && assignmentOf([own])).toEqual({ ...ref("own"), thinking: "high" });
  expect(assignmentOf([])).toBeUndefined();
});
