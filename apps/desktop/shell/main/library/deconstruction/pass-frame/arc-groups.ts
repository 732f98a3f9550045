const FEWEST_GROUPS = 3;
const MOST_GROUPS = 5;

/**
 * Cuts what is too much for one prompt into runs of about the same size. `contributions` are the sizes of the parts; the
 * answer names them by their positions. No part is divided, so a run may exceed the limit.
 */
export function splitDeconArcGroups(contributions: readonly number[], limit: number): number[][] {
  const total = contributions.reduce((sum, size) => sum + size, 0);
  const positions = [...contributions.keys()];
  if (positions.length === 0) return [];
  if (total <= limit) return [positions];

  const groupCount = Math.min(MOST_GROUPS, Math.max(FEWEST_GROUPS, Math.ceil(total / limit)));
  const target = total / groupCount;
  const groups: number[][] = [];
  let open: number[] = [];
  let size = 0;
  for (const [position, contribution] of contributions.entries()) {
    const toMake = groupCount - groups.length;
    const isFull = size >= target || position === contributions.length - toMake;
    if (toMake > 1 && open.length > 0 && isFull) {
      groups.push(open);
      open = [];
      size = 0;
    }
    open.push(position);
    size += contribution;
  }
  return [...groups, open];
}
