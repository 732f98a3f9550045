/** The leader runs at depth 0 and each child one below its parent. */
export const MAX_SPAWN_DEPTH = 5;

export class SpawnDepthExceededError extends Error {
  override readonly name = "SpawnDepthExceededError";

  constructor(
    readonly depth: number,
    readonly limit = MAX_SPAWN_DEPTH,
  ) {
    super(`Spawn depth ${depth} exceeds limit ${limit}; refusing further nesting.`);
  }
}
