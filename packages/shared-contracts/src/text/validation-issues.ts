import type { z } from "zod";

/** What a schema refused, each as "path: message", with the path's members joined by dots. */
export function validationIssues({ issues }: Pick<z.ZodError, "issues">): string[] {
  return issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
}
