import { appendFileSync, lstatSync, openSync, readdirSync, rmSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import pino, { type DestinationStream, type LoggerOptions, type StreamEntry } from "pino";
import { DEVELOPMENT_SERVER } from "../development-server";
import { getLogsDir } from "./logs-dir";

export type Logger = Pick<pino.Logger, "debug" | "info" | "warn" | "error" | "fatal"> & {
  child(fields: Record<string, unknown>): Logger;
};

/** Errors are written with their stack wherever they stand; texts pass unchanged. */
export const LOGGER_OPTIONS: LoggerOptions = {
  serializers: { err: pino.stdSerializers.err, reason: pino.stdSerializers.err },
};

const KEPT_DAYS = 30;

let logger: Logger | undefined;

/** The one logger of the process. The first call fixes the file that it writes to for the whole run. */
export function getLogger(): Logger {
  logger ??= buildLogger();
  return logger;
}

/** The log file of the current day in UTC. */
function getCurrentLogFile(): string {
  return join(getLogsDir(), `desktop-${new Date().toISOString().slice(0, 10)}.log`);
}

function buildLogger(): Logger {
  const streams: StreamEntry[] = [{ level: "info", stream: openLogFile() }];
  if (DEVELOPMENT_SERVER) streams.push({ level: "debug", stream: readableConsole() });
  const log = pino({ ...LOGGER_OPTIONS, level: DEVELOPMENT_SERVER ? "debug" : "info" }, pino.multistream(streams));
  try {
    removeOldLogs();
  } catch (error) {
    log.warn({ err: error }, "old log files not removed");
  }
  return log;
}

/** By their last entry: a window that has been open for months still writes to the file of its first day. */
function removeOldLogs(): void {
  const oldest = Date.now() - KEPT_DAYS * 24 * 60 * 60 * 1000;
  for (const name of readdirSync(getLogsDir())) {
    if (!/^desktop-\d{4}-\d\d-\d\d\.log$/.test(name)) continue;
    const file = join(getLogsDir(), name);
    // Whatever else somebody has put there under such a name must not keep the others from going.
    const stats = lstatSync(file);
    if (stats.isFile() && stats.mtimeMs < oldest) rmSync(file);
  }
}

/** Entries go to the standard error stream when there is no file to write to: the author can still work. */
function openLogFile(): DestinationStream {
  try {
    return linesInto(openSync(getCurrentLogFile(), "a"));
  } catch (error) {
    console.error("The log file cannot be written:", error);
    return linesInto(process.stderr.fd);
  }
}

/** Not behind a buffer: with entries that a full disk refuses, it would keep the application from ending. */
function linesInto(descriptor: number): DestinationStream {
  return {
    write(line) {
      try {
        appendFileSync(descriptor, line);
      } catch {
        // The entry is lost. There is no other place to write that down.
      }
    },
  };
}

/** Only development installs the pretty printer, so it is looked for only there. */
function readableConsole(): DestinationStream {
  const pretty = createRequire(import.meta.url)("pino-pretty");
  return pretty({ colorize: true, translateTime: "SYS:HH:MM:ss.l", sync: true });
}
