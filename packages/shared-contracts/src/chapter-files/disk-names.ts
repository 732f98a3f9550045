// The rules of Windows, the strictest file system in common use. They hold on every platform, so that a project folder
// can move to any other machine.

/** Lengths count UTF-16 units. */
export const DEFAULT_DISK_NAME_MAX_LENGTH = 80;
export const PROJECT_NAME_MAX_LENGTH = 60;

const DEVICE_NAMES =
  "con prn aux nul com1 com2 com3 com4 com5 com6 com7 com8 com9 lpt1 lpt2 lpt3 lpt4 lpt5 lpt6 lpt7 lpt8 lpt9";

/** In lower case. No file may bear one of them, whatever its extension. */
export const WINDOWS_RESERVED_NAMES: ReadonlySet<string> = new Set(DEVICE_NAMES.split(" "));

export const ILLEGAL_DISK_CHARS = /[<>:"/\\|?*]/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what names must not hold
export const CONTROL_CHARS = /[\u0000-\u001F\u007F]/;

export const VIOLATION_MESSAGES = {
  reserved: "名称命中 Windows 保留设备名（CON、NUL、COM1 等）",
  "illegal-char": '名称含 Windows 非法字符（< > : " / \\ | ? *）',
  "trailing-dot-space": "名称不能以点号或空格结尾",
  "control-char": "名称含不可见的控制字符",
  "too-long": "名称超出长度上限",
} as const;
export type DiskNameViolation = keyof typeof VIOLATION_MESSAGES;

export interface DiskNameOptions {
  maxLength?: number;
}

export class DiskNameViolationError extends Error {
  override readonly name = "DiskNameViolationError";

  constructor(
    readonly diskName: string,
    readonly reason: DiskNameViolation,
  ) {
    super(`不能使用名称「${diskName}」：${VIOLATION_MESSAGES[reason]}（${reason}）`);
  }
}

/** The first rule that the name breaks. An empty name breaks none: whether it may be empty is the caller's question. */
export function findDiskNameViolation(name: string, options: DiskNameOptions = {}): DiskNameViolation | undefined {
  const { maxLength = DEFAULT_DISK_NAME_MAX_LENGTH } = options;
  if (isReserved(name)) return "reserved";
  if (ILLEGAL_DISK_CHARS.test(name)) return "illegal-char";
  if (/[. ]$/.test(name)) return "trailing-dot-space";
  if (CONTROL_CHARS.test(name)) return "control-char";
  if (name.length > maxLength) return "too-long";
  return undefined;
}

export function assertSafeDiskName(name: string, options: DiskNameOptions = {}): void {
  const violation = findDiskNameViolation(name, options);
  if (violation) throw new DiskNameViolationError(name, violation);
}

/** A name that breaks no rule, as close to the given one as possible. It may be empty. */
export function sanitizeDiskName(name: string, options: DiskNameOptions = {}): string {
  const { maxLength = DEFAULT_DISK_NAME_MAX_LENGTH } = options;
  const legal = name.split(ILLEGAL_DISK_CHARS).join("-").split(CONTROL_CHARS).join("-");
  const fitting = cutTo(maxLength, withoutReservedStem(withoutTrailingDots(legal)));
  // The cut itself can leave a device name: "console" in three characters.
  const renamed = cutTo(maxLength, withoutReservedStem(fitting));
  return isReserved(renamed) ? `${renamed.slice(0, -1)}-` : renamed;
}

function isReserved(name: string): boolean {
  return WINDOWS_RESERVED_NAMES.has(stemOf(name).toLowerCase());
}

function withoutReservedStem(name: string): string {
  if (!isReserved(name)) return name;
  const stem = stemOf(name);
  return `${stem}-doc${name.slice(stem.length)}`;
}

/** The part before the first dot, which is what Windows looks at. */
function stemOf(name: string): string {
  const dot = name.indexOf(".");
  return dot === -1 ? name : name.slice(0, dot);
}

function cutTo(maxLength: number, name: string): string {
  const withoutHalfCharacter = name.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, "");
  return withoutTrailingDots(withoutHalfCharacter);
}

function withoutTrailingDots(name: string): string {
  let end = name.length;
  while (name[end - 1] === "." || name[end - 1] === " ") end--;
  return name.slice(0, end);
}
