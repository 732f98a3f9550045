/** A paragraph of the settings that stand at the head of a prompt. */
export interface SettingPrefixItem {
  label: string;
  /** Lines separated by line feeds. */
  content: string;
  /** Higher comes first. */
  priority: number;
  type: "custom";
}

export function renderSettingPrefixToString(items: readonly SettingPrefixItem[]): string {
  return items.map(renderSettingItem).join("\n\n");
}

export function renderSettingItem({ label, content }: SettingPrefixItem): string {
  return `${label}：\n${content}`;
}
