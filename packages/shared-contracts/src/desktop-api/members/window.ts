import { message, request } from "../member-kinds";

/** The window and the system around it. */
export const windowMembers = {
  minimize: message("window:minimize").as<() => void>(),
  maximize: message("window:maximize").as<() => void>(),
  close: message("window:close").as<() => void>(),
  isMaximized: request("window:is-maximized").as<() => boolean>(),
  showItemInFolder: message("shell:show-item-in-folder").as<(fullPath: string) => void>(),
  openPath: message("shell:open-path").as<(fullPath: string) => void>(),
  openExternal: message("shell:open-external").as<(url: string) => void>(),
};
