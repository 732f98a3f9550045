/*
 * Folds partial character arcs from a patch into the stored growth curves. The data is first read
 * into fragments, each tied to a character; fragments for one character are then merged in order,
 * and each resulting arc is checked on its own. A bad piece is reported through skip and the rest
 * goes on.
 */
import {
  applyGrowthCurveActions,
  type GrowthCurve,
  growthCurveSchema,
  isFilledText,
  isRecord,
} from "@tessary/shared-contracts";
import { firstIssue } from "./first-issue";
import { mergeKept } from "./merge-kept";

interface Fragment {
  characterId: string;
  changes: Record<string, unknown>;
}

/** The stored arcs with the pieces of arcs that a patch brings; `skip` hears why a piece was left out. */
export function mergeGrowthCurves(
  stored: readonly GrowthCurve[],
  data: unknown,
  skip: (reason: string) => void,
): GrowthCurve[] | undefined {
  const fragments = readFragments(data, skip);
  const arcs = new Map<string, unknown>();
  for (const { characterId, changes } of fragments) {
    // A second fragment builds on the first, not on the stored arc: a turning point and then an
    // end_state for lin both survive.
    const former = arcs.get(characterId) ?? stored.find(({ character_id }) => character_id === characterId);
    arcs.set(characterId, mergeKept(former ?? {}, changes));
  }
  const curves = [...arcs].flatMap(([characterId, arc]) => {
    // The id is set last because in the map form it may exist only as the key, as in { 船夫: {
    // start_state: "沉默" } }.
    const checked = growthCurveSchema.safeParse({ ...(arc as object), character_id: characterId });
    if (checked.success) return checked.data;
    const hint = "新角色弧补丁须带 character_id + start_state，fragment 仅对已有弧角色可合并";
    skip(`角色 ${characterId} 补丁归一失败（${firstIssue(checked.error)}——${hint}）`);
    return [];
  });
  // Undefined tells the caller that no arc was usable, so the field is left alone.
  if (curves.length === 0) return undefined;
  return applyGrowthCurveActions(
    stored,
    curves.map((curve) => ({ op: "add_curve", curve })),
  );
}

/** Models send one arc, a list of arcs, or a map from character to arc. */
function readFragments(data: unknown, skip: (reason: string) => void): Fragment[] {
  if (Array.isArray(data)) {
    const fragments = data.flatMap((item: unknown, at): Fragment[] => {
      if (!isRecord(item)) skip(`growth_curve 数组第 ${at + 1} 项非对象，跳过该项`);
      else if (isFilledText(item.character_id)) return [{ characterId: item.character_id, changes: item }];
      else skip(`growth_curve 数组第 ${at + 1} 项缺 character_id（数组条目无键兜底），跳过该项`);
      return [];
    });
    // Comes on top of the reasons for single items, and is the only reason when the list is empty.
    if (fragments.length === 0) skip("补丁 data 为数组但无可用条目（每条须为含 character_id 的曲线对象）");
    return fragments;
  }
  if (!isRecord(data)) return [];
  // Must be tested before the map form, or the members of a single arc would be read as character
  // names.
  if (isFilledText(data.character_id)) return [{ characterId: data.character_id, changes: data }];
  const fragments = Object.entries(data).flatMap(([key, value]): Fragment[] => {
    if (isRecord(value)) {
      return [{ characterId: isFilledText(value.character_id) ? value.character_id : key, changes: value }];
    }
    skip(`growth_curve Record 键 ${key} 的值非对象，跳过该条`);
    return [];
  });
  if (fragments.length === 0) {
    skip("补丁 data 非 growth_curve 可合并形态（须为含 character_id 的曲线对象或其 Record）");
  }
  return fragments;
}
