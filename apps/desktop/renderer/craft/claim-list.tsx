import type { Lookup } from "../locales/translate";

interface ClaimListProps {
  titleKey: string;
  items: readonly string[];
  t: Lookup;
}

export function ClaimList({ titleKey, items, t }: ClaimListProps) {
  if (items.length === 0) return null;
  return (
    <div>
      <h3>{t(titleKey)}</h3>
      <ul>
        {items.map((item, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list is only read, and may hold an item twice
          <li key={index}>{item}</li>
        ))}
      </ul>
    </div>
  );
}
