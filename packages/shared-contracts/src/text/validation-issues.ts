import type { z } from "zod";

/** What a schema refused, each as "path: message", with the path's members joined by dots. The whole value has no path. */
export function validationIssues({ issues }: Pick<z.ZodError, "issues">): string[] {
  return issues.map(({ path, message }) => (path.length > 0 ? `${path.join(".")}: ${message}` : message));
}
