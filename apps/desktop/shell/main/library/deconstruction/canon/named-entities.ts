import type { DeconEntity } from "@tessary/shared-contracts";

/** The text knows none of its names: some reply has made it up. */
export const isMadeUp = ({ audit }: DeconEntity): boolean => audit.hallucinationFiltered === true;

/** From each name in the text to the name under which the entity is filed. */
export function buildDeconAliasMap(entities: readonly DeconEntity[]): Map<string, string> {
  const canonicalNames = new Map<string, string>();
  for (const entity of entities) {
    if (isMadeUp(entity)) continue;
    for (const name of [entity.canonicalName, ...entity.aliases]) canonicalNames.set(name, entity.canonicalName);
  }
  return canonicalNames;
}
