import { Writable } from "node:stream";
import pino from "pino";
import { LOGGER_OPTIONS, type Logger } from "../../apps/desktop/shell/main/ground/logging/process-logger";

/** A logger for tests that keeps what it is told, in the form in which the log file would hold it. */
export function createRecordedLog(): { log: Logger; entries: Record<string, unknown>[] } {
  const entries: Record<string, unknown>[] = [];
  const stream = new Writable({
    write(line, _encoding, done) {
      entries.push(JSON.parse(String(line)));
      done();
    },
  });
  return { log: pino({ ...LOGGER_OPTIONS, level: "debug" }, stream), entries };
}
