/** The address that endpoints are appended to. A base that names its API version keeps it; any other gets "/v1". */
export function normalizeBaseUrl(base: string): string {
  const address = withoutTrailingSlashes(base);
  return /\/v\d+$/.test(address) ? address : `${address}/v1`;
}

export function withoutTrailingSlashes(address: string): string {
  return address.replace(/\/+$/, "");
}
