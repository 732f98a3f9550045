/** The items that stand below a section's header. */
export function listItems(items: readonly string[]): string[] {
  return items.map((item) => `  · ${item}`);
}

/** Told only when more was found than is listed. */
export function countLabel(listed: number, total = listed, remark = ""): string {
  return total > listed ? `（此处列前 ${listed} 条 / 共 ${total} 条${remark}）` : "";
}

/** Otherwise the leader takes the next ones of a long list for new faults. */
export const REST_SURFACES_AFTER_REPAIR = "；修了还会浮现剩余的，非新回归";
