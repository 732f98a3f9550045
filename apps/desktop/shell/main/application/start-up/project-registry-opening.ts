import type { Application } from "./application";
import { endFailedStart } from "./failed-start";

const DEVELOPER_HINT = "开发者提示：更换 Node 版本后，请用 npm start 启动，它会装好这个版本要用的数据库模块。";
/** To open a database, even one that nothing will change, takes some room beside its file. */
const CANNOT_WRITE = /^(SQLITE_(FULL|READONLY|IOERR_(SHM|WRITE|TRUNCATE))|ENOSPC|EDQUOT|EROFS)/;

/** Without the registry there is nothing to work on, so its failure ends the start. */
export function initProjectRegistryOrExit(application: Application): "stop" | undefined {
  const { database, log } = application;
  try {
    database.getDb();
    log.info("project registry initialized");
  } catch (error) {
    log.fatal({ err: error }, "project registry initialization failed");
    const code = String((error as NodeJS.ErrnoException).code ?? "");
    // The author can help it, and no stack trace would say how.
    if (CANNOT_WRITE.test(code)) endFailedStart(application, describe(code, refusedFile(database.file)));
    else endFailedStart(application, describe(code, detailsOf(error)), DEVELOPER_HINT);
    return "stop";
  }
}

function describe(code: string, details: string): string {
  return `Tessary 打不开自己的数据库，这次没有启动。\n\n${details}${code && `\n错误代码：${code}`}`;
}

function refusedFile(file: string): string {
  return [
    `磁盘不让写入数据库：${file}`,
    "多半是磁盘满了，也可能是只读的。请腾出一些空间，再重新启动。作品都在各自的项目文件夹里，没有受影响。",
  ].join("\n");
}

function detailsOf(error: unknown): string {
  return error instanceof Error ? `${error.message}\n${error.stack}` : String(error);
}
