import { IdleTimer } from './idle-time';
import { getPortsOfProcessTree } from './process-tree-ports';

interface StartingApp {
  pid: number | undefined;
  /** The port on which the app should listen. */
  port: number;
  patienceMs: number;
}

const CHECK_INTERVAL_MS = 1000;
/** Matches messages of programs that restart an app whenever its files change. */
const WAITS_FOR_FILE_CHANGES =
  /app crashed|waiting for file changes before (?:re)?starting|^Failed running /im;
const RESTARTS = /\b(?:re)?starting\b/i;
/** Matches the port in messages such as “listen EADDRINUSE: address already in use :::3000”. */
const PORT_TAKEN = /EADDRINUSE.*:(\d+)\s*$/m;
/** The last sentence of some error messages. If the log contains the reason, the reason replaces this sentence. */
export const REASON_IN_LOG = 'See the log for details.';
const HAS_CRASHED = `The app crashed, and will restart only when its files change. ${REASON_IN_LOG}`;

const IS_IDLE =
  'The app is idle and accepts no connections. Only websites and web servers can be published. The "start" script must start a server that listens on the port in the environment variable PORT.';

/**
 * Detects that a starting app will never respond, and finds out why. Keeps waiting for an app without output as long as
 * the app uses the processor, because it may be installing packages.
 */
export class FailedStartDetector {
  private hasCrashed = false;
  private lostSince: number | null = null;
  private lookedAt = performance.now();
  private takenPort: string | undefined;
  private readonly idleTime: IdleTimer;

  constructor(private readonly app: StartingApp) {
    this.idleTime = new IdleTimer(app.pid);
  }

  /** Finds out from new output whether the app has crashed, is restarting, or has tried to use a taken port. */
  readOutput(text: string): void {
    this.idleTime.noteOutput();
    if (WAITS_FOR_FILE_CHANGES.test(text)) this.hasCrashed = true;
    else if (RESTARTS.test(text)) this.hasCrashed = false;
    this.takenPort = PORT_TAKEN.exec(text)?.[1] ?? this.takenPort;
  }

  /** Explains why the app has ended. */
  get endDescription(): string {
    return this.takenPort
      ? `Port ${this.takenPort} is already in use, possibly by the app’s preview. Make the app listen on the port in the PORT environment variable.`
      : `The app ended before it responded. ${REASON_IN_LOG}`;
  }

  /** Returns why the app will never respond, or null if it still may. */
  async reason(): Promise<string | null> {
    const now = performance.now();
    if (now - this.lookedAt < CHECK_INTERVAL_MS) return null;
    this.lookedAt = now;
    const { patienceMs } = this.app;

    const likelyReason = this.hasCrashed ? HAS_CRASHED : await this.describeWrongPort();
    if (likelyReason) {
      this.lostSince ??= now;
      const isCertain = now - this.lostSince >= patienceMs;
      return isCertain ? likelyReason : null;
    }
    this.lostSince = null;

    if (!(await this.idleTime.isIdleFor(patienceMs))) return null;
    return this.takenPort ? this.endDescription : IS_IDLE;
  }

  private async describeWrongPort(): Promise<string | null> {
    const { pid, port } = this.app;
    const ports = await getPortsOfProcessTree(pid);
    if (ports.length === 0 || ports.includes(port)) return null;
    return `The app listens on port ${Math.min(...ports)}, but must listen on the port in the environment variable PORT.`;
  }
}
