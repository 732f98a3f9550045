/** "sceneId=s1 / episodeId=e1": what a query was narrowed by; empty when by nothing. */
export function filterLabel(filters: Readonly<Record<string, string | undefined>>): string {
  return Object.entries(filters)
    .flatMap(([name, value]) => (value === undefined ? [] : `${name}=${value}`))
    .join(" / ");
}
