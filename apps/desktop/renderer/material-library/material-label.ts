/** The name of a material, or the start of its id. */
export const materialLabel = (names: Readonly<Record<string, string>>, materialId: string): string =>
  names[materialId] || `${materialId.slice(0, 8)}…`;
