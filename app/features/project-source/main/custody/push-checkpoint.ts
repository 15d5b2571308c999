import { access, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { forgeRemoteUrl } from '../../../../../base/common/forge-remote';
import {
  type GitSetting,
  isolatedFromInheritedRepository,
  withGitSettings,
} from '../../../../../base/node/git';
import { type CheckpointGit, runCheckpointGit } from '../workspace/checkpoints/checkpoint-git';
import { CHECKPOINT_REF } from '../workspace/checkpoints/checkpoint-repository';

export interface CheckpointPushRequest {
  /** The repository of the project's checkpoints. */
  repositoryPath: string;
  projectId: string;
  pushBaseUrl: string;
  certificate?: string | null;
  token: string;
  sha: string;
}

export type PushFailure =
  'diverged' | 'unauthorized' | 'refused' | 'missing' | 'too-large' | 'broken-host' | 'unreachable';

export type CheckpointPushOutcome = { status: 'pushed'; sha: string } | { status: PushFailure };

const PUSHED_REF = 'refs/vostrel/pushed/forge';
const TIMEOUT_MS = 60_000;
/** It carries the whole project. */
const FIRST_TIMEOUT_MS = 10 * 60_000;

/** What git says of each failure; the first that fits counts. */
const SIGNS: readonly [RegExp, PushFailure][] = [
  [/\[rejected\]|non-fast-forward/i, 'diverged'],
  [/authentication failed/i, 'unauthorized'],
  [/\b403\b/, 'refused'],
  [/repository not found|\b404\b/i, 'missing'],
  [/\b413\b/, 'too-large'],
  [/(?:returned error:|HTTP) 5\d\d\b|\[remote rejected\]/i, 'broken-host'],
];

export const classifyPushFailure = (words: string): PushFailure =>
  SIGNS.find(([sign]) => sign.test(words))?.[1] ?? 'unreachable';

/** Answers git's questions from the environment: the program itself holds no secret. */
const ASKPASS = `#!/bin/sh
case "$1" in
  Username*) printf %s "$VOSTREL_FORGE_USER" ;;
  *) printf %s "$VOSTREL_FORGE_TOKEN" ;;
esac
`;

function forgePushEnvironment(
  { pushBaseUrl, certificate, token }: CheckpointPushRequest,
  askpass: string,
): NodeJS.ProcessEnv {
  const base = pushBaseUrl.replace(/\/$/, '');
  const ofOwnHost: GitSetting[] = certificate
    ? [
        { key: `http.${base}/.sslCAInfo`, value: certificate },
        // No proxy reaches this computer for itself.
        { key: `http.${base}/.proxy`, value: '' },
      ]
    : [];
  return {
    ...withGitSettings(isolatedFromInheritedRepository(), [
      { key: `credential.${base}.helper`, value: '' },
      { key: `http.${base}/.sslVerify`, value: 'true' },
      ...ofOwnHost,
    ]),
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: askpass,
    VOSTREL_FORGE_USER: 'x-access-token',
    VOSTREL_FORGE_TOKEN: token,
  };
}

const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

/** Sends one checkpoint to Vostrel Git, which takes it only as a successor of those it has. */
export async function pushCheckpoint(
  request: CheckpointPushRequest,
  git: CheckpointGit = runCheckpointGit,
): Promise<CheckpointPushOutcome> {
  const { repositoryPath, projectId, pushBaseUrl, sha } = request;
  const isAddress = URL.canParse(pushBaseUrl) && /^https?:$/.test(new URL(pushBaseUrl).protocol);
  if (!isAddress) return { status: 'unreachable' };
  const inStore = (...args: string[]) =>
    git(['--git-dir', repositoryPath, ...args], repositoryPath);

  const folder = await mkdtemp(join(tmpdir(), 'vostrel-forge-askpass-'));
  try {
    const askpass = join(folder, 'askpass.sh');
    await writeFile(askpass, ASKPASS, { mode: 0o700 });
    const flags = ['--no-follow-tags', '--recurse-submodules=no'];
    const target = [forgeRemoteUrl(pushBaseUrl, projectId), `${sha}:${CHECKPOINT_REF}`];
    const result = await git(
      ['--git-dir', repositoryPath, 'push', ...flags, ...target],
      repositoryPath,
      {
        env: forgePushEnvironment(request, askpass),
        timeoutMs: (await isThere(join(repositoryPath, PUSHED_REF)))
          ? TIMEOUT_MS
          : FIRST_TIMEOUT_MS,
      },
    );
    if (result.code !== 0) {
      console.error('[custody] a backup could not be sent:', result.stderr.trim());
      return { status: classifyPushFailure(result.stderr) };
    }
    await inStore('update-ref', PUSHED_REF, sha);
    // Many small backups are many small files, which git puts together. One time in 16 is enough.
    if (sha.startsWith('0')) await inStore('gc', '--auto', '--quiet');
    return { status: 'pushed', sha };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
