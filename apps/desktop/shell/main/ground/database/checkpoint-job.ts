import { openSqlite } from "@tessary/desktop-agent";
import type { TextJob } from "../text-thread/text-job";

/** Moves changed pages of a database from its log to their place. On a busy disk that takes half a second. */
export const checkpointJob: TextJob<string, string> = {
  name: "database checkpoint",
  isLight: true,
  *answers(file) {
    const db = openSqlite(file, { fileMustExist: true });
    try {
      db.pragma("wal_checkpoint(PASSIVE)");
    } finally {
      db.close();
    }
    yield "done";
  },
};
