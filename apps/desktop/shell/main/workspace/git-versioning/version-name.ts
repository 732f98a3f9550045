import type { VersionAuthor } from "./commit-project";

/** What git takes as the name of a tag or a branch. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what names must not hold
const FORBIDDEN = /[\u0000- \u007F~^:?*[\\]|\.\.|@\{|\/\/|^[/.-]|\/\.|[/.]$|\.lock(\/|$)|^@$/;

/** Git keeps a file of this name, and a longer one while it writes. */
const MAX_NAME_BYTES = 200;

export function assertMessage(message: string): void {
  if (typeof message !== "string" || message === "") throw new Error("请给这个版本写一句说明。");
}

/** A line break or bracket in them would damage the version for good. */
export function assertAuthor({ name, email }: VersionAuthor): void {
  if ([name, email].every((part) => /^[^<>\r\n\0]*[^<>\s\0][^<>\r\n\0]*$/.test(part))) return;
  throw new Error("版本作者的姓名和邮箱不能为空，也不能包含尖括号或换行。");
}

/** The git library takes the version in use for one that is not named. */
export function assertVersionId(oid: string): void {
  if (typeof oid !== "string" || !/^[0-9a-f]{40}$/.test(oid)) throw new Error("没有这个版本。");
}

/** Asked before anything changes: a version would otherwise be made and only its name refused. */
export function assertVersionName(name: string, taken: readonly string[]): void {
  if (typeof name !== "string" || name === "" || FORBIDDEN.test(name)) {
    throw new Error(`“${name}”不能用作名称：请去掉空格和 ~ ^ : ? * [ \\ 等符号，也不要以点号或斜杠开头、结尾。`);
  }
  if (Buffer.byteLength(name) > MAX_NAME_BYTES) throw new Error("名称太长了，请取一个短些的。");
  if (taken.includes(name)) throw new Error(`名称“${name}”已经用过了，请换一个。`);
}
