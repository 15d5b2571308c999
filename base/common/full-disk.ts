/**
 * Matches the operating system's error for a full disk, which most programs include in their messages. Doesn't match
 * the error of Node.js for too many file watchers, although it has the same code.
 */
const DISK_FULL = /\bENOSPC\b(?!: System limit)|no space left/i;
/** Matches git's messages for failed writes. The usual cause is a full disk, even if the message doesn't say so. */
const GIT_WRITE_ERROR =
  /out of diskspace|unable to write file|couldn't write '|failed to write new configuration/i;

export const isDiskFullMessage = (message: string): boolean => DISK_FULL.test(message);

export const isDiskFullMessageFromGit = (message: string): boolean =>
  isDiskFullMessage(message) || GIT_WRITE_ERROR.test(message);
