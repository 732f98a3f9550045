import { readFile } from "node:fs/promises";
import { load } from "js-yaml";

/** The texts of the interface lie in YAML for those who write them. Pages get JSON, which they read far more quickly. */
export const interfaceTexts = {
  name: "interface-texts",
  enforce: "pre",
  async load(id) {
    if (!/[\\/]locales[\\/].+\.yaml$/.test(id)) return undefined;
    const json = JSON.stringify(load(await readFile(id, "utf8")));
    return { code: `export default ${JSON.stringify(json)}`, moduleType: "js", map: null };
  },
};
