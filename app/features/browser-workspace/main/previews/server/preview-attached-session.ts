import { realpath } from 'node:fs/promises';
import type {
  OperatingSystem,
  PreviewListener,
  PreviewProcessIdentity,
} from '../../../../../../base/node/system/operating-system';
import { portOf } from '../../../../../shared/loopback-url';
import type { PreviewConfig } from '../../../contract/previews';
import { type LaunchEnvironment, launchSignature, matchesCommand } from './launch-signature';
import { addressOfOwn } from './preview-listener-ownership';
import type { checkHttpReady } from './preview-readiness';
import { previewUsesAppReadiness, withPreviewUrl } from './preview-reported-url';

const MOST_GENERATIONS = 12;

/** A dev server that somebody else has started, and that goes on without us. */
export interface AttachedPreviewSession {
  url: string;
  /** The process that listens. */
  listener: PreviewProcessIdentity;
  /** The process, or one of its ancestors, whose words are those of the recipe. */
  launch: PreviewProcessIdentity;
  recipe: string;
}

type ProcessReader = (pid: number) => Promise<PreviewProcessIdentity | null>;

/** Stands for all that decides which server a recipe starts. */
const recipeIdentity = ({ cwd, command, args, env, shell }: PreviewConfig): string =>
  JSON.stringify([cwd, command, args, env ?? {}, shell ?? null]);

const isSameProcess = (one: PreviewProcessIdentity | null, other: PreviewProcessIdentity) =>
  one !== null &&
  one.pid === other.pid &&
  one.started === other.started &&
  one.cwd === other.cwd &&
  one.command === other.command;

/** The process and its ancestors, the youngest first. */
async function* lineOf(first: PreviewProcessIdentity, read: ProcessReader) {
  let current: PreviewProcessIdentity | null = first;
  for (let generation = 0; current && generation < MOST_GENERATIONS; generation++) {
    yield current;
    current = await read(current.parent);
  }
}

async function findLaunch(
  listener: PreviewProcessIdentity,
  read: ProcessReader,
  isLaunch: (candidate: PreviewProcessIdentity) => Promise<boolean>,
): Promise<PreviewProcessIdentity | null> {
  for await (const candidate of lineOf(listener, read)) {
    if (candidate.cwd !== listener.cwd) return null;
    if (await isLaunch(candidate)) return candidate;
  }
  return null;
}

const areAllOf = (pid: number) => async (listeners: PreviewListener[]) =>
  listeners.every((listener) => listener.pid === pid);

/** Under which of its addresses the page is this process's alone. */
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
    const own = await addressOfOwn(url, onPort, areAllOf(pid));
    if (own) return own;
  }
  return null;
}

/** Takes over servers that run already, where there is no doubt that they are the recipe's. */
export class AttachedPreviews {
  constructor(
    private readonly system: OperatingSystem,
    private readonly env: LaunchEnvironment,
    private readonly probe: typeof checkHttpReady,
  ) {}

  /** Null also where several would do, or where anything went wrong. */
  async findAttachedPreview(
    recipe: PreviewConfig,
    signal: AbortSignal,
  ): Promise<AttachedPreviewSession | null> {
    try {
      return await this.find(recipe, signal);
    } catch {
      return null;
    }
  }

  /** Whether it is still the same server, and answers. */
  async attachedPreviewReady(
    session: AttachedPreviewSession,
    recipe: PreviewConfig,
    signal: AbortSignal,
  ): Promise<boolean> {
    if (recipeIdentity(recipe) !== session.recipe) return false;
    const { expectedUrl, readinessCheck } = withPreviewUrl(recipe, session.url);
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
    recipe: PreviewConfig,
    signal: AbortSignal,
  ): Promise<AttachedPreviewSession | null> {
    const signature = previewUsesAppReadiness(recipe) && (await launchSignature(recipe, this.env));
    if (!signature) return null;
    const cwd = await realpath(recipe.cwd);
    const listeners = await this.system.previewListeners();
    const known = new Map<number, Promise<PreviewProcessIdentity | null>>();
    const read: ProcessReader = (pid) => {
      const identity = known.get(pid) ?? this.system.previewProcess(pid);
      known.set(pid, identity);
      return identity;
    };

    const candidates = new Map<string, AttachedPreviewSession>();
    for (const found of listeners) {
      if (signal.aborted) return null;
      const listener = await read(found.pid);
      if (listener?.cwd !== cwd) continue;
      const launch = await findLaunch(listener, read, (process) =>
        matchesCommand(process, signature, this.env),
      );
      const url = launch && (await findOwnUrl(recipe.expectedUrl, found, listeners));
      const key = `${found.pid} ${found.port}`;
      if (!launch || !url || candidates.has(key)) continue;
      candidates.set(key, { url, listener, launch, recipe: recipeIdentity(recipe) });
    }

    const checked = await Promise.all(
      [...candidates.values()].map(async (session) =>
        (await this.attachedPreviewReady(session, recipe, signal)) ? [session] : [],
      ),
    );
    const ready = checked.flat();
    const port = portOf(new URL(recipe.expectedUrl));
    const expected = ready.filter(({ url }) => portOf(new URL(url)) === port);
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
    for await (const { pid } of lineOf(now, read)) {
      if (pid !== launch.pid) continue;
      const there = new URL(url);
      const listeners = await this.system.previewListeners(portOf(there));
      return (await addressOfOwn(there, listeners, areAllOf(listener.pid))) === there.href;
    }
    return false;
  }
}
