import { CORE_SCHEMA, legacyMapTag, loadAll, YAMLException } from "js-yaml";
import { readPlainYaml } from "./read-plain-yaml";

/** Has no dates: time stamps stay the texts that they are in the file. A list or record as a key becomes a text. */
const SCHEMA = CORE_SCHEMA.withTags(legacyMapTag);

/** The value of a YAML text, null when there is none. One byte-order mark at its start is passed over. */
export function readYaml(text: string): unknown {
  return readPlainYaml(text, readByLibrary) ?? readByLibrary(text);
}

function readByLibrary(text: string): unknown {
  const documents = loadWithAliases(text);
  if (documents.length > 1) throw new YAMLException("expected a single document in the stream, but found more");
  return documents[0] ?? null;
}

/** How many times its length a text may come to when all that its aliases repeat is counted. */
const MOST_GROWTH = 10;

/** A few lines of nested aliases can stand for more than any machine holds. Our own files have none at all. */
function loadWithAliases(text: string): unknown[] {
  try {
    return loadAll(text, { schema: SCHEMA, maxAliases: 0 });
  } catch (error) {
    if (!String(error).includes("maxAliases")) throw error;
  }
  const documents = loadAll(text, { schema: SCHEMA });
  let left = MOST_GROWTH * text.length;
  const waiting: unknown[] = [documents];
  while (waiting.length > 0) {
    const value = waiting.pop();
    left -= typeof value === "string" ? value.length + 1 : 1;
    if (left < 0) throw new YAMLException("the aliases repeat too much");
    if (typeof value === "object" && value !== null) for (const part of Object.values(value)) waiting.push(part);
  }
  return documents;
}
