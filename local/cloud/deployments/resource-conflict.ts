/** As programs say it, each in its own way. */
const PORT =
  /^.*(?:EADDRINUSE|address already in use|port \d+ is (?:already )?(?:in use|used|taken|occupied)).*$/im;
/** As in ":::3000", "port 3000" and "('127.0.0.1', 3000)". */
const NAMED = /(?::|port |, )(\d{4,5})\b/gi;
const DATABASE =
  /database is locked|SQLITE_BUSY|LEVEL_LOCKED|conflicting lock|\block\b.{0,200}(?:temporarily unavailable|already held|in use)|(?:cannot|could not|unable to) (?:acquire|get|obtain|set) .{0,80}lock/i;

/** What an app says that it can't have, since another program has it. */
export class ResourceConflict {
  private port: string | null = null;
  private isDatabase = false;

  readOutput = (text: string): void => {
    this.port = PORT.exec(text)?.[0] ?? this.port;
    this.isDatabase ||= DATABASE.test(text);
  };

  /** Whether a program that listens on these ports may be the other one. */
  mayBeCausedByPorts(ports: readonly number[]): boolean {
    if (this.isDatabase) return true;
    if (this.port === null) return false;
    const named = [...this.port.matchAll(NAMED)].map(([, port]) => Number(port));
    return named.length > 0 ? named.some((port) => ports.includes(port)) : ports.length > 0;
  }
}
