import { getPortsOfProcessTree } from './process-tree-ports';
import { IdleTimer } from './idle-time';

interface StartingApp {
  pid: number | undefined;
  /** On which it is expected. */
  port: number;
  /** How long it may look lost, as it may still be on its way. */
  patienceMs: number;
}

const LOOK_EVERY_MS = 1000;
/** As programs say it that start an app anew with each change of its files. */
const WAITS_FOR_CHANGES =
  /app crashed|waiting for file changes before (?:re)?starting|^Failed running /im;
const GOES_ON = /\b(?:re)?starting\b/i;
/** With the port, as in "listen EADDRINUSE: address already in use :::3000". */
const PORT_TAKEN = /EADDRINUSE.*:(\d+)\s*$/m;
/** The reason takes its place where the log names one. */
export const REASON_IN_LOG = 'The log says more.';
const HAS_CRASHED = `The app crashed, and what started it waits for changes of its files. ${REASON_IN_LOG}`;

const IS_IDLE =
  'The app has stopped doing anything, but accepts no connections. Only websites and web servers can be published: the "start" script has to start a server that listens on the port in the variable PORT.';

/** Finds out why an app that doesn’t respond never will. A silent one may be busy with installing packages. */
export class FailedStartDetector {
  private hasCrashed = false;
  private lostSince: number | null = null;
  private lookedAt = performance.now();
  private takenPort: string | undefined;
  private readonly idleTime: IdleTimer;

  constructor(private readonly app: StartingApp) {
    this.idleTime = new IdleTimer(app.pid);
  }

  /** The app's own last words may come after those of the program that has started it. */
  readOutput(text: string): void {
    this.idleTime.noteOutput();
    if (WAITS_FOR_CHANGES.test(text)) this.hasCrashed = true;
    else if (GOES_ON.test(text)) this.hasCrashed = false;
    this.takenPort = PORT_TAKEN.exec(text)?.[1] ?? this.takenPort;
  }

  /** Why it has ended. */
  get describeEnd(): string {
    return this.takenPort
      ? `The app wants port ${this.takenPort}, which another program uses, such as its own preview. It has to listen on the port that the variable PORT names.`
      : `The app ended before it answered. ${REASON_IN_LOG}`;
  }

  /** Null while there is hope. */
  async reason(): Promise<string | null> {
    const now = performance.now();
    if (now - this.lookedAt < LOOK_EVERY_MS) return null;
    this.lookedAt = now;
    const sign = this.hasCrashed ? HAS_CRASHED : await this.describeWrongPort();
    this.lostSince = sign ? (this.lostSince ?? now) : null;
    const { patienceMs } = this.app;
    if (this.lostSince !== null) return now - this.lostSince >= patienceMs ? sign : null;
    return (await this.idleTime.isIdleFor(patienceMs)) ? IS_IDLE : null;
  }

  private async describeWrongPort(): Promise<string | null> {
    const { pid, port } = this.app;
    const ports = await getPortsOfProcessTree(pid);
    if (ports.length === 0 || ports.includes(port)) return null;
    return `The app listens on port ${Math.min(...ports)}, where nobody looks for it. It has to listen on the port that the variable PORT names.`;
  }
}
