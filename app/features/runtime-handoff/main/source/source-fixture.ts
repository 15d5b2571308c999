/*
 * Provides the git hosts, folders and checkouts for the tests of source transfers. STARTS holds a
 * starter for each kind of host, and both starters return the same TestSource shape, so a test can
 * run unchanged against either. A temporary home must be created first, because the starters store
 * sign-in data or a certificate for it. The host is then passed to createGitCheckoutFactory, which
 * makes it the origin of new checkouts. Callers must close both the source and the home.
 */
import { mkdir, mkdtemp, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../../../base/node/remove-folder-fixture';
import { startTestService } from '../../../../../local/cloud/test-service';
import { GitHub } from '../../../../../tests/github/github';
import { createCachedRepositoryFactory } from '../../../project-source/main/project-fixture';
import { createGitHubSourceHost, createVostrelGitSourceHost, type SourceHost } from './source-host';

export interface TestSource {
  host: SourceHost;
  /** The path of the bare repository on the host's disk. */
  repository: string;
  close(): Promise<void>;
}

async function startGitHub(home: string): Promise<TestSource> {
  const github = await GitHub.start();
  await github.createRepository('ada/shop');
  await github.signIn(home);
  return {
    host: createGitHubSourceHost({ repository: 'ada/shop', token: 'ghp_ofGhada' }),
    repository: github.pathOf('ada/shop'),
    close: () => github.stop(),
  };
}

/** Starts a cloud service, and creates a project with an empty repository on Vostrel Git. */
async function startVostrelGit(home: string): Promise<TestSource> {
  const service = await startTestService();
  const caller = await service.signIn('host');
  const custody = await caller.json<Record<string, string>>('GET', '/forge/custody');
  const certificate = join(home, 'certificate.pem');
  // Git takes the certificate authority as a file path, so the text from the service is saved in
  // the temporary home.
  await writeFile(certificate, custody.certificate ?? '');
  const { id } = await caller.json<{ id: string }>('POST', '/projects', {
    name: 'Shop',
    project_origin: 'new',
    checkout: {
      device_id: 'd',
      local_path: home,
      realpath_key: home,
      checkout_kind: 'primary',
      git_remote_fingerprint: 'none',
      git_root_fingerprint: 'none',
    },
  });
  const wanted = { project_id: id, scope: 'write' };
  const { token } = await caller.json<{ token: string }>('POST', '/forge/tokens', wanted);
  const baseUrl = custody.push_base_url ?? '';
  return {
    host: createVostrelGitSourceHost({ projectId: id, token, baseUrl, certificate }),
    repository: join(service.dataFolder, 'repositories', `${id}.git`),
    close: () => service.close(),
  };
}

/**
 * The keys appear in the test titles, and the tests also compare them to choose the checkout
 * function and the expected messages.
 */
export const STARTS = { GitHub: startGitHub, 'Vostrel Git': startVostrelGit };

export async function createTemporaryHome(): Promise<{ home: string; close(): Promise<void> }> {
  // The system's temporary folder can itself be a symbolic link. Resolving it keeps paths equal to
  // those that git prints.
  const home = await realpath(await mkdtemp(join(tmpdir(), 'handoff-')));
  // Redirects the places where git looks for user settings, so that the configuration of the
  // person running the tests has no influence.
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'));
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  return {
    home,
    async close() {
      vi.unstubAllEnvs();
      await removeFolderWithRetries(home);
    },
  };
}

/**
 * Creates missing parent folders, and replaces files that already exist. Keys are paths relative
 * to the folder.
 */
export async function write(folder: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

/**
 * Returns a function that creates a git checkout with one commit. The checkout's remote `origin` is the given host, and
 * the current branch is `feature`.
 */
export const createGitCheckoutFactory = (originHost: SourceHost) =>
  createCachedRepositoryFactory(async (folder) => {
    const git = (...args: string[]) => runGit(args, folder);
    // The ignore rules cover .env.local but not .env or .env.production, so tests can create
    // secrets that git would otherwise add.
    await write(folder, { 'a.txt': 'one', '.gitignore': 'node_modules\n.env.local\n' });
    await git('init', '-q', '-b', 'main');
    await git('config', 'user.name', 'Ada');
    await git('config', 'user.email', 'ada@example.com');
    // Only registers the address. Nothing is pushed here, so the host has neither main nor feature
    // until a test saves its work.
    await git('remote', 'add', 'origin', originHost.url);
    await git('add', '-A');
    await git('commit', '-qm', 'First');
    await git('switch', '-qc', 'feature');
  });
