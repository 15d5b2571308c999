import { stripVTControlCharacters } from 'node:util';
import { reportedPreviewUrl } from './preview-reported-url';

const PORT_TAKEN = /EADDRINUSE|address already in use/i;
/** Matches ports in texts such as "http://localhost:3000" and "on port 3000". */
const PORT_IN_TEXT = /(?:https?:\/\/(?:\[[^\]]+\]|[^\s/:]+):|\bon port )(\d+)/gi;
/**
 * How long to wait for further ports after a port was printed. An app's API server often prints its port before the web
 * server does.
 */
const SETTLING_MS = 2000;

/**
 * Returns the ports that the server has reported as in use. The list may contain other numbers from the same lines.
 */
export const findReportedPortsInUse = (outputLines: readonly string[]): number[] =>
  outputLines
    .filter((line) => PORT_TAKEN.test(line))
    .flatMap((line) => stripVTControlCharacters(line).match(/(?<!\d)\d{2,5}(?!\d)/g) ?? [])
    .map(Number);

/** The addresses and ports that a server has printed. */
export interface PrintedAddress {
  /** The address that the server has printed as its own. */
  readonly url: string | null;
  /** The ports that the server has printed, as in "on port 3000". The most likely port comes first. */
  readonly ports?: readonly number[];
  /** Whether the server has reported that its configured port is in use. */
  readonly isTaken?: boolean;
}

/** Collects addresses and ports from the output of a server while it starts. */
export class PrintedAddressReader implements PrintedAddress {
  isTaken = false;
  /** Whether the server has reported that a port is in use. This can be any port, not just the configured one. */
  hasConflict = false;
  private readonly mentioned = new Set<number>();
  private mentionedAt = 0;

  constructor(
    private readonly port: number,
    public url: string | null = null,
  ) {}

  readLines(lines: readonly string[]): void {
    this.url = reportedPreviewUrl(lines) ?? this.url;
    const ownPort = new RegExp(`(?<!\\d)${this.port}(?!\\d)`);
    for (const rawLine of lines) {
      const line = stripVTControlCharacters(rawLine);
      if (PORT_TAKEN.test(line)) {
        this.hasConflict = true;
        this.isTaken ||= ownPort.test(line);
      }
      for (const [, port] of line.matchAll(PORT_IN_TEXT)) {
        this.mentioned.delete(Number(port));
        this.mentioned.add(Number(port));
        this.mentionedAt = performance.now();
      }
    }
  }

  /**
   * Returns the ports that the server has printed in its output, the latest first. The list stays empty until the
   * server has finished printing them.
   */
  get ports(): number[] {
    const isQuiet = performance.now() - this.mentionedAt >= SETTLING_MS;
    return isQuiet ? [...this.mentioned].reverse() : [];
  }
}
