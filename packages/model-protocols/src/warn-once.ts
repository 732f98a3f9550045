const told = new Set<string>();

/** For what would otherwise be said with every request: once for each subject in the life of the process. */
export function warnOnce(subject: string, message: string): void {
  const telling = `${subject}\n${message}`;
  if (told.has(telling)) return;
  told.add(telling);
  console.warn(message);
}
