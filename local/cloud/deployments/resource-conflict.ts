/** Matches the error messages of different programs for a port that is taken. */
const PORT_TAKEN =
  /^.*(?:EADDRINUSE|address already in use|port \d+ is (?:already )?(?:in use|used|taken|occupied)).*$/im;
/** Matches the port in ":::3000", "port 3000" and "('127.0.0.1', 3000)". */
const PORT_NUMBER = /(?::|port |, )(\d{4,5})\b/gi;
const DATABASE_LOCKED =
  /database is locked|SQLITE_BUSY|LEVEL_LOCKED|conflicting lock|\block\b.{0,200}(?:temporarily unavailable|already held|in use)|(?:cannot|could not|unable to) (?:acquire|get|obtain|set) .{0,80}lock/i;

/** Finds out from an app's output whether it failed because another program uses its port or database. */
export class ResourceConflict {
  private portMessage: string | null = null;
  private isDatabaseLocked = false;

  readOutput = (text: string): void => {
    this.portMessage = PORT_TAKEN.exec(text)?.[0] ?? this.portMessage;
    this.isDatabaseLocked ||= DATABASE_LOCKED.test(text);
  };

  /**
   * Returns whether the app may have failed because it needs the same port or database as another program. `ports` are
   * the ports on which that program listens.
   */
  mayBeCausedByPorts(ports: readonly number[]): boolean {
    if (this.isDatabaseLocked) return true;
    if (this.portMessage === null) return false;
    const matches = [...this.portMessage.matchAll(PORT_NUMBER)];
    if (matches.length === 0) return ports.length > 0;
    return matches.some((match) => ports.includes(Number(match[1])));
  }
}
