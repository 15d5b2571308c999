/*
 * Keeps one `PreviewServer` per workspace in a map and passes calls on to it by workspace ID. The
 * servers share one set of tools, including the logs and the port check, through which a server
 * can ask the manager about the others. Ordering and cancelling of starts and stops happen inside
 * each server, so different workspaces don't wait for each other's turns. State changes reach the
 * caller through `onStateChanged`.
 */
import { CommandGuard } from '../../../../../../base/node/command-guard';
import { createPreviewProcessManager } from '../../../../../../base/node/system/create-operating-system';
import type { PreviewProcessManager } from '../../../../../../base/node/system/operating-system';
import type { PreviewConfig, PreviewRuntimeRecord } from '../../../contract/previews';
import { AttachedPreviews } from './preview-attached-session';
import { PreviewLogs } from './preview-logs';
import { createPreviewEnvironment } from './preview-process';
import { checkHttpReady } from './preview-readiness';
import { PreviewServer, type PreviewServerDependencies } from './preview-server';

/**
 * Used only if the option is null or undefined, so an explicit 0 stays 0.
 */
const DEFAULT_PROCESS_TREE_TERMINATION_GRACE_MS = 5000;

interface PreviewRuntimeManagerOptions {
  /** Called after each change of a preview, including new lines of its output. */
  onStateChanged(workspaceId: string, state: PreviewRuntimeRecord): void;
  /**
   * Replaces `process.env` as the basis of the servers' environment, rather than adding to it.
   */
  env?: NodeJS.ProcessEnv;
  processTreeTerminationGraceMs?: number;
  system?: PreviewProcessManager;
}

/** Manages the development servers of all workspaces. Each workspace has one. */
export class PreviewRuntimeManager {
  private readonly servers = new Map<string, PreviewServer>();
  private readonly logs = new PreviewLogs();
  private readonly tools: PreviewServerDependencies;

  constructor(options: PreviewRuntimeManagerOptions) {
    const system = options.system ?? createPreviewProcessManager();
    const env = createPreviewEnvironment(options.env ?? process.env);
    this.tools = {
      system,
      env,
      logs: this.logs,
      attached: new AttachedPreviews(system, env, checkHttpReady),
      guard: new CommandGuard(),
      graceMs: options.processTreeTerminationGraceMs ?? DEFAULT_PROCESS_TREE_TERMINATION_GRACE_MS,
      // A failed lookup counts as "not used", so that it can't make a start fail.
      isUsedByOtherWorkspace: (server, port) => this.isOfOther(server, port).catch(() => false),
      onStateChanged: options.onStateChanged,
    };
  }

  run = (workspaceId: string, config: PreviewConfig) => this.serverOf(workspaceId).run(config);
  /**
   * Unlike `run`, this cancels starts requested earlier and replaces even a server that could be
   * reused.
   */
  restart = (workspaceId: string, config: PreviewConfig) =>
    this.serverOf(workspaceId).restart(config);
  stop = (workspaceId: string) => this.serverOf(workspaceId).stop();
  status = (workspaceId: string, config: PreviewConfig) =>
    this.serverOf(workspaceId).status(config);
  setState = (workspaceId: string, state: PreviewRuntimeRecord) =>
    this.serverOf(workspaceId).setState(state);

  /** Returns whether Vostrel started the workspace's server, as opposed to finding it already running. */
  ownsServer = (workspaceId: string): boolean => this.serverOf(workspaceId).ownsProcess;

  /**
   * Stops the server, and then removes it. If it can't be stopped, throws an error and keeps it, because no one could
   * stop it otherwise.
   */
  async remove(workspaceId: string): Promise<void> {
    const server = this.servers.get(workspaceId);
    await server?.stop();
    // `stop` reports a failed termination in the returned state instead of throwing, so only a
    // process that is still held shows it.
    if (server?.ownsProcess) {
      throw new Error(
        'Preview process could not be terminated; workspace was retained for another stop attempt.',
      );
    }
    this.servers.delete(workspaceId);
    this.logs.clear(workspaceId);
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.servers.values()].map((server) => server.stop()));
  }

  async dispose(): Promise<void> {
    await this.stopAll();
    // Comes after the stops, because stopping can still write log lines, such as the one about
    // detaching.
    this.logs.clear();
  }

  /**
   * Sets additional environment variables for the next start of the server. They aren't part of the preview
   * configuration, which is saved to disk.
   */
  setEnvironment(workspaceId: string, values: Readonly<Record<string, string>>): void {
    // A running server keeps its old values. The next `run` compares them by content: changing `{
    // A: '1' }` to `{ A: '2' }` causes a new start, while an equal copy doesn't.
    this.serverOf(workspaceId).environment = values;
  }

  registerSensitiveValues(workspaceId: string, values: readonly string[]): void {
    this.logs.registerSensitiveValues(workspaceId, values);
    this.redactCurrentLog(workspaceId);
  }

  setSensitiveValues(workspaceId: string, values: readonly string[]): void {
    this.logs.setSensitiveValues(workspaceId, values);
    this.redactCurrentLog(workspaceId);
  }

  private async isOfOther(server: PreviewServer, port: number): Promise<boolean> {
    const listeners = await this.tools.system.previewListeners(port);
    if (listeners.length === 0) return false;
    // The asking server is left out, since its own listener isn't a conflict.
    const others = [...this.servers.values()].filter((other) => other !== server);
    return (await Promise.all(others.map((other) => other.ownsListeners(listeners)))).includes(
      true,
    );
  }

  private redactCurrentLog(workspaceId: string): void {
    const server = this.servers.get(workspaceId);
    // `setState` formats the stored lines again, which applies the new values to output logged
    // earlier. It also notifies the listener, so an empty log is skipped.
    if (server && server.state.logsTail.length > 0) server.setState(server.state);
  }

  private serverOf(workspaceId: string): PreviewServer {
    // Creates the server on first use, even for a mere query such as `ownsServer`. `remove` and
    // `redactCurrentLog` read the map directly and so don't add entries.
    const existing = this.servers.get(workspaceId);
    const server = existing ?? new PreviewServer(workspaceId, this.tools);
    if (!existing) this.servers.set(workspaceId, server);
    return server;
  }
}
