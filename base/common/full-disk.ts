/**
 * Matches the operating system's error for a full disk, which most programs include in their messages. Node.js uses the
 * same code if there are too many file watchers, which doesn't count.
 */
const DISK_FULL = /\bENOSPC\b(?!: System limit)|no space left/i;
/**
 * Matches errors that git reports if it can't write to a file that it has created. They don't always contain the
 * reason.
 */
const GIT_WRITE_ERROR =
  /out of diskspace|unable to write file|couldn't write '|failed to write new configuration/i;

export const isDiskFullMessage = (message: string): boolean => DISK_FULL.test(message);

export const isGitDiskFullMessage = (message: string): boolean =>
  isDiskFullMessage(message) || GIT_WRITE_ERROR.test(message);
