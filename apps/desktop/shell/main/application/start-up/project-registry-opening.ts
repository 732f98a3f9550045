import type { Application } from "./application";
import { endFailedStart } from "./failed-start";

const DEVELOPER_HINT =
  "开发者提示：更换 Node 版本或重装依赖后，请运行 npm rebuild better-sqlite3，重新编译数据库原生模块。";

/** Without the registry there is nothing to work on, so its failure ends the start. */
export function initProjectRegistryOrExit(application: Application): "stop" | undefined {
  const { database, log } = application;
  try {
    database.getDb();
    log.info("project registry initialized");
  } catch (error) {
    log.fatal({ err: error }, "project registry initialization failed");
    endFailedStart(application, describeFailure(error), DEVELOPER_HINT);
    return "stop";
  }
}

function describeFailure(error: unknown): string {
  const code = error instanceof Error && "code" in error ? `code: ${error.code}\n` : "";
  const detail = error instanceof Error ? `${error.message}\n${error.stack}` : String(error);
  return `项目注册库初始化失败，应用将以非零码退出。\n\n${code}${detail}`;
}
