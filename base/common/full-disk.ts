/** As the system says it, and every program that passes that on. Node.js says it of file watchers, too. */
const NO_ROOM = /\bENOSPC\b(?!: System limit)|no space left/i;
/** Git does not always give the reason why it could write no more into a file that it has made. */
const NO_ROOM_FOR_GIT =
  /out of diskspace|unable to write file|couldn't write '|failed to write new configuration/i;

export const saysDiskIsFull = (words: string): boolean => NO_ROOM.test(words);

export const gitSaysDiskIsFull = (words: string): boolean =>
  saysDiskIsFull(words) || NO_ROOM_FOR_GIT.test(words);
