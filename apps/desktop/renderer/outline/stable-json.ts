/** For comparing contents. The order of keys counts. */
export const stableJson = (value: unknown): string => JSON.stringify(value) ?? "null";
