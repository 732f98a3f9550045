import { dump } from "js-yaml";

export { readYaml } from "@tessary/desktop-agent";

/** Long texts stay on one line, so that versions of a file differ only where the author changed something. */
export function writeYaml(value: unknown): string {
  return dump(value, { lineWidth: -1, noRefs: true });
}
