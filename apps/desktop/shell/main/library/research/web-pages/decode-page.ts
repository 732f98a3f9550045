/** Browsers look no further for a page's own word on its encoding; many older pages put it behind long scripts. */
const DECLARATION_BYTES = 4096;

/**
 * Most pages are UTF-8, also among those that declare something else. Where the bytes say otherwise, the declared
 * encoding holds: older Chinese sites still send GBK.
 */
export function decodePage(bytes: Uint8Array, contentType: string): string {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    const start = Buffer.from(bytes.subarray(0, DECLARATION_BYTES)).toString("latin1");
    const declarations = [contentType, ...(start.match(/<meta\s[^>]*>/gi) ?? [])];
    return decoderFor(declarations.map(charsetIn).find(Boolean)).decode(bytes);
  }
}

const charsetIn = (declaration: string): string | undefined =>
  declaration.match(/charset\s*=\s*["']?\s*([\w-]+)/i)?.[1];

function decoderFor(encoding = "utf-8"): TextDecoder {
  try {
    return new TextDecoder(encoding);
  } catch {
    return new TextDecoder(); // nobody knows this name
  }
}
