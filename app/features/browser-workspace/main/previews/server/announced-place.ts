import { stripVTControlCharacters } from 'node:util';
import { reportedPreviewUrl } from './preview-reported-url';

const PORT_TAKEN = /EADDRINUSE|address already in use/i;
/** As in "http://localhost:3000" and "on port 3000". */
const PLACE = /(?:https?:\/\/(?:\[[^\]]+\]|[^\s/:]+):|\bon port )(\d+)/gi;
/** An API beside the page is often there before the page is, and says so. */
const QUIET_MS = 2000;

/** Those that somebody else has, by the server's own words; they may hold other numbers, too. */
export const takenPorts = (lines: readonly string[]): number[] =>
  lines
    .filter((line) => PORT_TAKEN.test(line))
    .flatMap((line) => stripVTControlCharacters(line).match(/(?<!\d)\d{2,5}(?!\d)/g) ?? [])
    .map(Number);

/** Where a server is, by its own words. */
export interface SaidPlace {
  /** What it calls its own address. */
  readonly url: string | null;
  /** Those that it has named in other words, the likeliest first. */
  readonly ports?: readonly number[];
  /** Somebody else has the port that it wanted. */
  readonly isTaken?: boolean;
}

/** Gathers what a server says while it starts. */
export class AnnouncedPlace implements SaidPlace {
  isTaken = false;
  /** The same, with whatever port. */
  hasConflict = false;
  private readonly mentioned = new Set<number>();
  private mentionedAt = 0;

  constructor(
    private readonly port: number,
    public url: string | null = null,
  ) {}

  hear(lines: readonly string[]): void {
    this.url = reportedPreviewUrl(lines) ?? this.url;
    const ownPort = new RegExp(`(?<!\\d)${this.port}(?!\\d)`);
    for (const raw of lines) {
      const line = stripVTControlCharacters(raw);
      if (PORT_TAKEN.test(line)) {
        this.hasConflict = true;
        this.isTaken ||= ownPort.test(line);
      }
      for (const [, port] of line.matchAll(PLACE)) {
        this.mentioned.delete(Number(port));
        this.mentioned.add(Number(port));
        this.mentionedAt = performance.now();
      }
    }
  }

  /** The newest first; none while more may follow. */
  get ports(): number[] {
    const isQuiet = performance.now() - this.mentionedAt >= QUIET_MS;
    return isQuiet ? [...this.mentioned].reverse() : [];
  }
}
