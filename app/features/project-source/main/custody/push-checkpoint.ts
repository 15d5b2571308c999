import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { forgeRemoteUrl } from '../../../../../base/common/vostrel-git-addresses';
import {
  type CommandResult,
  type GitSetting,
  isolatedFromInheritedRepository,
  withGitSettings,
} from '../../../../../base/node/git';
import { pathExists } from '../../../../../base/node/path-exists';
import {
  type CheckpointGit,
  type CheckpointGitOptions,
  getGitOutput,
  runGitForCheckpoint,
} from '../workspace/checkpoints/checkpoint-git';
import {
  CHECKPOINT_REF,
  getChatCheckpointRef,
} from '../workspace/checkpoints/checkpoint-repository';

interface CheckpointPushRequest {
  /** The path of the repository that contains the project's checkpoints. */
  repositoryPath: string;
  projectId: string;
  pushBaseUrl: string;
  certificate?: string | null;
  token: string;
  sha: string;
  /** The ref of the checkpoints, which is the same in the local repository and on Vostrel Git. */
  ref: string;
}

export type PushFailure =
  'diverged' | 'unauthorized' | 'refused' | 'missing' | 'too-large' | 'broken-host' | 'unreachable';

export type CheckpointPushOutcome = { status: 'pushed'; sha: string } | { status: PushFailure };

const PUSHED_REF_PREFIX = 'refs/vostrel/pushed/';
/** Returns the name of the local ref that records which checkpoint of `ref` the host accepted last. */
const getPushedRef = (ref: string): string =>
  PUSHED_REF_PREFIX + (ref === CHECKPOINT_REF ? 'forge' : ref.replace('refs/vostrel/', ''));
const TIMEOUT_MS = 60_000;
/** The first push is slower, because it contains the whole project. */
const FIRST_TIMEOUT_MS = 10 * 60_000;

/** Patterns in git's error output, with the failures that they indicate. The first match counts. */
const FAILURE_PATTERNS: readonly [RegExp, PushFailure][] = [
  [/\[rejected\]|non-fast-forward/i, 'diverged'],
  [/authentication failed/i, 'unauthorized'],
  [/\b403\b/, 'refused'],
  [/repository not found|\b404\b/i, 'missing'],
  [/\b413\b/, 'too-large'],
  [/(?:returned error:|HTTP) 5\d\d\b|\[remote rejected\]/i, 'broken-host'],
];

export const classifyPushFailure = (errorOutput: string): PushFailure =>
  FAILURE_PATTERNS.find(([sign]) => sign.test(errorOutput))?.[1] ?? 'unreachable';

/** A program that gives git the credentials from environment variables, so that the file itself contains no secret. */
const ASKPASS = `#!/bin/sh
case "$1" in
  Username*) printf %s "$VOSTREL_FORGE_USER" ;;
  *) printf %s "$VOSTREL_FORGE_TOKEN" ;;
esac
`;

/**
 * A remote that is only defined during this push. Git needs a named remote to record which commits the host has
 * accepted.
 */
const HOST = 'vostrel-backup-host';
const USER = 'x-access-token';

/**
 * Returns an environment in which git can access the project's repository on Vostrel Git as the remote `HOST`. Nothing
 * is written to the git settings.
 */
function forgePushEnvironment(
  { projectId, pushBaseUrl, certificate, token, ref }: CheckpointPushRequest,
  askpass: string,
): NodeJS.ProcessEnv {
  const base = pushBaseUrl.replace(/\/$/, '');
  const login = Buffer.from(`${USER}:${token}`).toString('base64');
  // Disables the user's proxy for a host on this computer, because the proxy can't reach it.
  const ofOwnHost: GitSetting[] = certificate ? [{ key: `http.${base}/.proxy`, value: '' }] : [];
  return {
    ...withGitSettings(isolatedFromInheritedRepository(), [
      { key: `credential.${base}.helper`, value: '' },
      { key: `http.${base}/.sslVerify`, value: 'true' },
      // Without this header, git would first send each request without credentials, and start the askpass program
      // twice.
      { key: `http.${base}/.extraHeader`, value: `Authorization: Basic ${login}` },
      { key: `remote.${HOST}.url`, value: forgeRemoteUrl(pushBaseUrl, projectId) },
      { key: `remote.${HOST}.fetch`, value: `+${ref}:${getPushedRef(ref)}` },
      ...ofOwnHost,
    ]),
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: askpass,
    // `GIT_SSL_CAPATH` points to a folder without certificates, because git would otherwise load all certificates of
    // the system.
    ...(certificate && { GIT_SSL_CAINFO: certificate, GIT_SSL_CAPATH: dirname(askpass) }),
    VOSTREL_FORGE_USER: USER,
    VOSTREL_FORGE_TOKEN: token,
  };
}

/**
 * Runs git in the repository that contains the checkpoints. Commands that connect to Vostrel Git need `options` with
 * credentials.
 */
type StoreGit = (args: readonly string[], options?: CheckpointGitOptions) => Promise<CommandResult>;

/**
 * Creates a commit whose parents are the new checkpoint and the host's latest one, so that the host accepts it. This is
 * needed if this computer has lost earlier checkpoints, or if another computer has sent some. Returns null if the
 * host's checkpoint can't be fetched.
 */
async function createSuccessor(
  git: StoreGit,
  { sha, ref }: CheckpointPushRequest,
  hostOptions: CheckpointGitOptions,
): Promise<string | null> {
  const read = async (...args: string[]) => {
    const { stdout } = await git(args);
    return stdout.trim();
  };
  const fetch = await git(['fetch', '--quiet', '--no-tags', '--refmap=', HOST, ref], hostOptions);
  if (fetch.code !== 0) return null;
  const hostCommit = await read('rev-parse', 'FETCH_HEAD');
  const author = ['-c', 'user.name=Vostrel', '-c', 'user.email=checkpoint@vostrel.invalid'];
  const parents = ['-p', hostCommit, '-p', sha];
  const message = ['-m', 'Vostrel checkpoint'];
  const successor = await read(...author, 'commit-tree', `${sha}^{tree}`, ...parents, ...message);
  if (!successor) return null;
  const update = await git(['update-ref', ref, successor, sha]);
  return update.code === 0 ? successor : null;
}

/** Sends a checkpoint to Vostrel Git, which only accepts successors of its latest checkpoint. */
export async function pushCheckpoint(
  request: CheckpointPushRequest,
  runGit: CheckpointGit = runGitForCheckpoint,
): Promise<CheckpointPushOutcome> {
  const { repositoryPath, pushBaseUrl, ref } = request;
  const isAddress = URL.canParse(pushBaseUrl) && /^https?:$/.test(new URL(pushBaseUrl).protocol);
  if (!isAddress) return { status: 'unreachable' };
  const git: StoreGit = (args, options) =>
    runGit(['--git-dir', repositoryPath, ...args], repositoryPath, options);

  const folder = await mkdtemp(join(tmpdir(), 'vostrel-forge-askpass-'));
  try {
    const askpass = join(folder, 'askpass.sh');
    await writeFile(askpass, ASKPASS, { mode: 0o700 });
    const hasPushed = await pathExists(join(repositoryPath, getPushedRef(ref)));
    const hostOptions = {
      env: forgePushEnvironment(request, askpass),
      timeoutMs: hasPushed ? TIMEOUT_MS : FIRST_TIMEOUT_MS,
    };
    const push = async (sha: string): Promise<CheckpointPushOutcome> => {
      const flags = ['--no-follow-tags', '--recurse-submodules=no'];
      const result = await git(['push', ...flags, HOST, `${sha}:${ref}`], hostOptions);
      if (result.code === 0) return { status: 'pushed', sha };
      console.error('[custody] a backup could not be sent:', result.stderr.trim());
      return { status: classifyPushFailure(result.stderr) };
    };

    let outcome = await push(request.sha);
    if (outcome.status === 'diverged') {
      const successor = await createSuccessor(git, request, hostOptions);
      if (successor) outcome = await push(successor);
    }
    if (outcome.status !== 'pushed') return outcome;
    // Runs garbage collection after about one push in 16: the first hex digit of a commit ID is effectively random.
    if (outcome.sha.startsWith('0')) await git(['gc', '--auto', '--quiet']);
    return outcome;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Returns the time of each chat's latest checkpoint. Leaves out chats whose latest checkpoint hasn't been sent to
 * Vostrel Git yet.
 */
export async function readBackupTimesOfChats(repositoryPath: string): Promise<Map<string, number>> {
  const format = '--format=%(refname) %(tree) %(committerdate:unix)';
  const chatRefs = getChatCheckpointRef('');
  const list = ['for-each-ref', format, chatRefs, getPushedRef(chatRefs)];
  const output = await getGitOutput(
    runGitForCheckpoint(['--git-dir', repositoryPath, ...list], repositoryPath),
  );
  const checkpoints = output.split('\n').map((line) => {
    const [ref = '', tree = '', seconds = ''] = line.split(' ');
    return { ref, tree, time: Number(seconds) * 1000 };
  });

  const treesByRef = new Map(checkpoints.map(({ ref, tree }) => [ref, tree]));
  const times = new Map<string, number>();
  for (const { ref, tree, time } of checkpoints) {
    const isPushed = treesByRef.get(getPushedRef(ref)) === tree;
    const chatId = basename(ref);
    if (isPushed) times.set(chatId, time);
  }
  return times;
}
