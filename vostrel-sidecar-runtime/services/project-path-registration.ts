import { SidecarCommandError } from './sidecar-errors';

interface Waiter {
  generation: number;
  requiredPath: string | null;
  resolve: () => void;
  reject: (error: Error) => void;
}

interface Snapshot {
  generation: number;
  projectPaths: string[];
}

export interface ProjectPathLink {
  /** Sends a list of folders to the runtime. Returns the generation number of the list that the runtime now uses. */
  send(snapshot: Snapshot): Promise<number>;
  /** Returns an object that identifies the current connection to the runtime, or null if there is none. */
  connection(): object | null;
}

const CONNECTION_CHANGED = 'Sidecar connection changed during project registration';
const SUPERSEDED = 'Project path registration was superseded';
const STOPPING = 'Sidecar runtime is stopping';

const normalise = (paths: Iterable<string>) => [
  ...new Set([...paths].map((path) => path.trim()).filter(Boolean)),
];

/**
 * Keeps the runtime's list of project folders up to date. Each change sends the whole list with a new generation
 * number. Changes that are made while a list is being sent are combined into the next one.
 */
export class ProjectPathRegistration {
  /**
   * The latest list of project folders. For each new folder, `register` sends the whole list again, so the list must be
   * kept even if the connection to the runtime is lost.
   */
  private desired: string[] = [];
  private generation = 0;
  private accepted: Snapshot | null = null;
  private pending: Snapshot | null = null;
  private draining = false;
  private waiters: Waiter[] = [];
  private isStopping = false;

  constructor(private readonly link: ProjectPathLink) {}

  replace = (paths: Iterable<string>): Promise<void> => this.queue(paths, null);

  async register(rawPath: string): Promise<void> {
    const path = rawPath.trim();
    if (!path) throw new SidecarCommandError('Project path is required');
    const connection = this.link.connection();
    if (!connection) throw new SidecarCommandError('Sidecar runtime is not connected');
    await this.queue([...this.desired, path], path);
    const isCurrent =
      !this.isStopping &&
      this.link.connection() === connection &&
      this.accepted?.projectPaths.includes(path) &&
      this.desired.includes(path);
    if (!isCurrent) {
      throw new SidecarCommandError('Project path registration is no longer current');
    }
  }

  /** Must be called when the connection has been lost or replaced. Lets all waiting calls fail. */
  reset(): void {
    this.forget(CONNECTION_CHANGED);
  }

  stop(): void {
    this.isStopping = true;
    this.forget(STOPPING);
  }

  resume(): void {
    this.isStopping = false;
  }

  private forget(reason: string): void {
    this.accepted = null;
    this.pending = null;
    this.settle(() => true, new SidecarCommandError(reason));
  }

  private settle(shouldSettle: (waiter: Waiter) => boolean, error?: Error): void {
    const settledWaiters = this.waiters.filter(shouldSettle);
    this.waiters = this.waiters.filter((waiter) => !settledWaiters.includes(waiter));
    for (const { resolve, reject } of settledWaiters) {
      if (error) reject(error);
      else resolve();
    }
  }

  private queue(paths: Iterable<string>, requiredPath: string | null): Promise<void> {
    if (this.isStopping) return Promise.reject(new SidecarCommandError(STOPPING));
    this.desired = normalise(paths);
    this.dropSuperseded(this.desired);
    this.generation += 1;
    const generation = this.generation;
    this.pending = { generation, projectPaths: this.desired };
    return new Promise((resolve, reject) => {
      this.waiters.push({ generation, requiredPath, resolve, reject });
      void this.drain();
    });
  }

  private dropSuperseded(paths: readonly string[], upTo = Number.POSITIVE_INFINITY): void {
    this.settle(
      ({ generation, requiredPath }) =>
        generation <= upTo && requiredPath !== null && !paths.includes(requiredPath),
      new SidecarCommandError(SUPERSEDED),
    );
  }

  private async drain(): Promise<void> {
    if (this.draining) return;
    this.draining = true;
    while (this.pending && !this.isStopping) {
      const snapshot: Snapshot = this.pending;
      this.pending = null;
      const { generation, projectPaths } = snapshot;
      const connection = this.link.connection();
      try {
        const answered = await this.link.send(snapshot);
        if (!connection || this.link.connection() !== connection || this.isStopping) {
          throw new SidecarCommandError(CONNECTION_CHANGED);
        }
        if (answered !== generation) {
          throw new SidecarCommandError(
            'Sidecar acknowledged an unexpected project-path generation',
          );
        }
        this.accepted = snapshot;
        this.dropSuperseded(projectPaths, generation);
        this.settle((waiter) => waiter.generation <= generation);
      } catch (error) {
        if (this.pending) continue;
        this.settle((waiter) => waiter.generation <= generation, error as Error);
      }
    }
    this.draining = false;
  }
}
