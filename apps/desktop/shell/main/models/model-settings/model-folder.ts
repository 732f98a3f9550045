import { join } from "node:path";

/** Holds the author's keys, the models chosen for each kind of work, and how research reaches the network. */
export const getModelDir = (home: string): string => join(home, ".brimel", "model");

/** One file a key, named after its id. */
export const getKeysDir = (home: string): string => join(getModelDir(home), "keys");
