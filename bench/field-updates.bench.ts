/*
 * Runs the agent's tools for reading, proposing and writing against one stored plan of 3,000
 * chapters. The measurements share that plan, so the writes of one are what the next one finds.
 */
import { createFieldUpdateTools } from "../apps/desktop/shell/main/story/field-updates/field-update-tools";
import { openPlannedProject } from "../tests/support/planned-project";
import { sampleDocument } from "../tests/support/sample-project";
import { measure } from "./measure";

const { plan, stored, call, close } = openPlannedProject(createFieldUpdateTools);
plan(sampleDocument({ chapters: 3_000, charactersPerChapter: 4_000 }));
const baseline = () => JSON.stringify(stored());
const id = stored()?.scene_graph?.nodes[0]?.id;
/**
 * Counts on through all the calls, so no scene title is proposed twice in a row. The pacing point
 * takes it modulo 10, which keeps intensity between 0 and 9: change 27 gives 7.
 */
let changes = 0;
const changeScene = (autoApply: boolean) =>
  call("scene_graph_update", {
    actions: [{ op: "update_scene", scene: { id, title: `雨夜 ${changes++}` } }],
    autoApply,
  });

await measure("tool reads a scene graph of 15,000 scenes", () => call("scene_graph_read", {}), { limitMs: 50 });
await measure("tool proposes a changed scene among 15,000", () => changeScene(false), { baseline });
await measure("tool writes a changed scene among 15,000", () => changeScene(true), { baseline });
await measure(
  "tool writes a pacing point in a plan of 3,000 chapters",
  () =>
    call("pacing_curve_update", {
      actions: [{ op: "add_point", point: { refId: "e1", intensity: changes++ % 10 } }],
      autoApply: true,
    }),
  { baseline },
);
close();
