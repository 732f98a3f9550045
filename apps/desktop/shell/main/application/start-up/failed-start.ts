import { getLogsDir } from "../../ground/logging/logs-dir";
import type { ApplicationOptions } from "./application";

/** Tells the author why there is no window and ends the process. An unattended run has nobody to read a box. */
export function endFailedStart(
  { platform, smokeMode }: Pick<ApplicationOptions, "platform" | "smokeMode">,
  reason: string,
  hint = "",
): void {
  const title = "Tessary 启动失败";
  const text = `${reason}\n\n日志目录：${getLogsDir()}${hint && `\n${hint}`}`;
  if (smokeMode) process.stderr.write(`${title}\n${text}\n`);
  else platform.dialogs.errorBox(title, text);
  platform.app.exit(1);
}
