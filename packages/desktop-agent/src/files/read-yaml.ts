import { CORE_SCHEMA, legacyMapTag, loadAll, YAMLException } from "js-yaml";

/** Has no dates: time stamps stay the texts that they are in the file. A list or record as a key becomes a text. */
const SCHEMA = CORE_SCHEMA.withTags(legacyMapTag);

/** The value of a YAML text, null when there is none. One byte-order mark at its start is passed over. */
export function readYaml(text: string): unknown {
  const documents = loadAll(text, { schema: SCHEMA });
  if (documents.length > 1) throw new YAMLException("expected a single document in the stream, but found more");
  return documents[0] ?? null;
}
