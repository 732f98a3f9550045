import type { AppLifecycle } from "@tessary/desktop-host";

/** Whoever started the unattended run waits for this line. */
const SMOKE_READY_MARKER = "BRIMEL_SMOKE_READY";
const WRITE_LIMIT_MS = 2000;

/** Reports that the window came up and ends the process, also when nobody reads the report. */
export function endSmokeRun(app: AppLifecycle): void {
  setTimeout(() => app.exit(0), WRITE_LIMIT_MS);
  process.stdout.write(`${SMOKE_READY_MARKER}\n`, () => app.exit(0));
}
