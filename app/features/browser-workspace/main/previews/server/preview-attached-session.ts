import { realpath } from 'node:fs/promises';
import type {
  PreviewListener,
  PreviewProcessIdentity,
  PreviewProcessManager,
} from '../../../../../../base/node/system/operating-system';
import { getPort } from '../../../../../shared/loopback-url';
import type { PreviewConfig } from '../../../contract/previews';
import { type LaunchEnvironment, launchSignature, matchesCommand } from './launch-signature';
import { findReachableServerUrl } from './preview-listener-ownership';
import type { checkHttpReady } from './preview-readiness';
import { previewUsesAppReadiness, withPreviewUrl } from './preview-reported-url';

const MAX_ANCESTORS = 12;

/** A development server that wasn't started by Vostrel. It keeps running when Vostrel ends. */
export interface AttachedPreviewSession {
  url: string;
  /** The process that listens for connections. */
  listener: PreviewProcessIdentity;
  /** The process whose command matches the preview configuration: the listening process or one of its ancestors. */
  launch: PreviewProcessIdentity;
  recipe: string;
}

type ProcessReader = (pid: number) => Promise<PreviewProcessIdentity | null>;

/** Returns a text with all settings that determine which server a configuration starts. */
const recipeIdentity = ({ cwd, command, args, env, shell }: PreviewConfig): string =>
  JSON.stringify([cwd, command, args, env ?? {}, shell ?? null]);

const isSameProcess = (first: PreviewProcessIdentity | null, second: PreviewProcessIdentity) =>
  first !== null &&
  first.pid === second.pid &&
  first.started === second.started &&
  first.cwd === second.cwd &&
  first.command === second.command;

/** Yields the process, its parent, the parent's parent, and so on. */
async function* processAndAncestors(first: PreviewProcessIdentity, read: ProcessReader) {
  let process: PreviewProcessIdentity | null = first;
  for (let generation = 0; process && generation < MAX_ANCESTORS; generation++) {
    yield process;
    process = await read(process.parent);
  }
}

async function findLaunch(
  listener: PreviewProcessIdentity,
  read: ProcessReader,
  isLaunch: (candidate: PreviewProcessIdentity) => Promise<boolean>,
): Promise<PreviewProcessIdentity | null> {
  for await (const candidate of processAndAncestors(listener, read)) {
    if (candidate.cwd !== listener.cwd) return null;
    if (await isLaunch(candidate)) return candidate;
  }
  return null;
}

const belongToProcess = (pid: number) => async (listeners: PreviewListener[]) =>
  listeners.every((listener) => listener.pid === pid);

/**
 * Returns a URL that is guaranteed to reach the listening process, or null. Another process may use the same port on a
 * different host, such as "[::1]".
 */
async function findOwnUrl(
  expectedUrl: string,
  { pid, port }: PreviewListener,
  listeners: PreviewListener[],
): Promise<string | null> {
  const url = new URL(expectedUrl);
  url.port = String(port);
  const onPort = listeners.filter((listener) => listener.port === port);
  for (const host of [url.hostname, '127.0.0.1', '[::1]']) {
    url.hostname = host;
    const own = await findReachableServerUrl(url, onPort, belongToProcess(pid));
    if (own) return own;
  }
  return null;
}

/** Finds running development servers that were certainly started with the command of a preview configuration. */
export class AttachedPreviews {
  constructor(
    private readonly system: PreviewProcessManager,
    private readonly env: LaunchEnvironment,
    private readonly probe: typeof checkHttpReady,
  ) {}

  async findAttachedPreview(
    config: PreviewConfig,
    signal: AbortSignal,
  ): Promise<AttachedPreviewSession | null> {
    try {
      return await this.find(config, signal);
    } catch {
      return null;
    }
  }

  async attachedPreviewReady(
    session: AttachedPreviewSession,
    config: PreviewConfig,
    signal: AbortSignal,
  ): Promise<boolean> {
    if (recipeIdentity(config) !== session.recipe) return false;
    const { expectedUrl, readinessCheck } = withPreviewUrl(config, session.url);
    const [url, statuses] =
      readinessCheck.type === 'http'
        ? [readinessCheck.url ?? expectedUrl, readinessCheck.expectStatus]
        : [expectedUrl, undefined];
    return (
      (await this.isUnchanged(session, signal)) &&
      (await this.probe(url, statuses, signal)) &&
      (await this.isUnchanged(session, signal))
    );
  }

  private async find(
    config: PreviewConfig,
    signal: AbortSignal,
  ): Promise<AttachedPreviewSession | null> {
    const signature = previewUsesAppReadiness(config) && (await launchSignature(config, this.env));
    if (!signature) return null;
    const cwd = await realpath(config.cwd);
    const listeners = await this.system.previewListeners();
    const known = new Map<number, Promise<PreviewProcessIdentity | null>>();
    const read: ProcessReader = (pid) => {
      const identity = known.get(pid) ?? this.system.previewProcess(pid);
      known.set(pid, identity);
      return identity;
    };

    const candidates = new Map<string, AttachedPreviewSession>();
    for (const listenerInfo of listeners) {
      if (signal.aborted) return null;
      const listener = await read(listenerInfo.pid);
      if (listener?.cwd !== cwd) continue;
      const launch = await findLaunch(listener, read, (process) =>
        matchesCommand(process, signature, this.env),
      );
      const url = launch && (await findOwnUrl(config.expectedUrl, listenerInfo, listeners));
      const key = `${listenerInfo.pid} ${listenerInfo.port}`;
      if (!launch || !url || candidates.has(key)) continue;
      candidates.set(key, { url, listener, launch, recipe: recipeIdentity(config) });
    }

    const checked = await Promise.all(
      [...candidates.values()].map(async (session) =>
        (await this.attachedPreviewReady(session, config, signal)) ? [session] : [],
      ),
    );
    const ready = checked.flat();
    const port = getPort(new URL(config.expectedUrl));
    const expected = ready.filter(({ url }) => getPort(new URL(url)) === port);
    const [only, ...others] = expected.length > 0 ? expected : ready;
    return only && others.length === 0 && !signal.aborted ? only : null;
  }

  private async isUnchanged(
    { url, listener, launch }: AttachedPreviewSession,
    signal: AbortSignal,
  ): Promise<boolean> {
    if (signal.aborted) return false;
    const read: ProcessReader = (pid) => this.system.previewProcess(pid);
    const [now, launchNow] = await Promise.all([read(listener.pid), read(launch.pid)]);
    if (!now || !isSameProcess(now, listener) || !isSameProcess(launchNow, launch)) return false;
    for await (const { pid } of processAndAncestors(now, read)) {
      if (pid !== launch.pid) continue;
      const currentUrl = new URL(url);
      const listeners = await this.system.previewListeners(getPort(currentUrl));
      return (
        (await findReachableServerUrl(currentUrl, listeners, belongToProcess(listener.pid))) ===
        currentUrl.href
      );
    }
    return false;
  }
}
