export interface ProgramCall {
  file: string;
  args: readonly string[];
  /** The arguments are quoted already. */
  windowsVerbatimArguments?: boolean;
}

/** What the command interpreter of Windows takes for a sign of its own, also within quotation marks. */
const SIGNS = /[()[\]%!^"`<>&|;, *?]/g;
const escapeSigns = (text: string) => text.replace(SIGNS, "^$&");

/**
 * What to start for a program. Windows runs a batch file, which is how many programs are installed there, only through its
 * command interpreter; everything else starts by itself.
 */
export function programCall(
  file: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): ProgramCall {
  if (platform !== "win32" || !/\.(?:cmd|bat)$/i.test(file)) return { file, args };
  if ([file, ...args].some((text) => /[\r\n\0]/.test(text))) {
    throw new Error("A batch file takes no argument with a line break");
  }
  // The interpreter reads the arguments twice: here, and when the file hands them on to the program behind it.
  const quoted = args.map((arg) => escapeSigns(escapeSigns(quote(arg))));
  const line = [escapeSigns(file), ...quoted].join(" ");
  return {
    file: process.env.ComSpec || "cmd.exe",
    args: ["/d", "/s", "/c", `"${line}"`],
    windowsVerbatimArguments: true,
  };
}

/** As programs take their command line apart: backslashes count only before a quotation mark, and then twice. */
const quote = (arg: string) => `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, "$&$&")}"`;
