import type { Logger } from "./process-logger";

/** A fault that nobody caught is written down, and the author goes on working. */
export function installGlobalErrorHandlers(log: Logger): void {
  process.on("uncaughtException", (err) => log.fatal({ err }, "uncaughtException"));
  process.on("unhandledRejection", (reason) => log.fatal({ reason }, "unhandledRejection"));
}
