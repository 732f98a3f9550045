import { message, push, request } from "../member-kinds";
import type { ToolEvent } from "../tool-events";
import type { UpdateCheckResult, UpdateEvent } from "../update-records";

/** The application itself. */
export const applicationMembers = {
  openLogsDir: request("log:open-dir").as<() => string>(),
  writeLog:
    request("log:write").as<(payload: { level: string; message: string; meta?: Record<string, unknown> }) => void>(),
  getAppVersion: request("app:get-version").as<() => string>(),
  confirmClose: message("app:close-confirmed").as<() => void>(),
  declineClose: message("app:close-declined").as<() => void>(),
  checkForUpdate: request("update:check").as<() => UpdateCheckResult>(),
  downloadUpdate: request("update:download").as<() => void>(),
  installUpdate: request("update:install").as<() => void>(),
  onUpdateEvent: push("update:event").as<UpdateEvent>(),
  onToolEvent: push("tool:event").as<ToolEvent>(),
  onBeforeClose: push("app:before-close").as<void>(),
};
