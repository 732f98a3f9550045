/** What git takes as the name of a tag or a branch. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what names must not hold
const FORBIDDEN = /[\u0000- \u007F~^:?*[\\]|\.\.|@\{|\/\/|^[/.-]|\/\.|[/.]$|\.lock(\/|$)|^@$/;

export function assertMessage(message: string): void {
  if (typeof message !== "string" || message === "") throw new Error("请给这个版本写一句说明。");
}

/** Asked before anything changes: a version would otherwise be made and only its name refused. */
export function assertVersionName(name: string, taken: readonly string[]): void {
  if (name === "" || FORBIDDEN.test(name)) {
    throw new Error(`“${name}”不能用作名称：请去掉空格和 ~ ^ : ? * [ \\ 等符号，也不要以点号或斜杠开头、结尾。`);
  }
  if (taken.includes(name)) throw new Error(`名称“${name}”已经用过了，请换一个。`);
}
