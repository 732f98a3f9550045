import { resolve } from "node:path";
import type { AllowedPaths } from "./allowed-paths";

/** The file that a page asks for by a local-file address; throws when pages may not see it. */
export function resolveBrimelFilePath(address: string, allowedPaths: AllowedPaths): string {
  const decoded = decodeURIComponent(new URL(address).pathname);
  const path = resolve(/^\/[A-Za-z]:/.test(decoded) ? decoded.slice(1) : decoded);
  allowedPaths.assertSafePath(path);
  return path;
}
