/**
 * The address that endpoints are appended to. Authors also paste the address of an endpoint, which says all. A base that
 * names its API version keeps it; any other gets "/v1".
 */
export function normalizeBaseUrl(base: string): string {
  const address = withoutTrailingSlashes(base.trim());
  const pasted = address.replace(/\/(chat\/completions|messages)$/, "");
  return pasted !== address || /\/v\d+((alpha|beta)\d*)?(\/openai)?$/.test(address) ? pasted : `${address}/v1`;
}

export function withoutTrailingSlashes(address: string): string {
  return address.replace(/\/+$/, "");
}
