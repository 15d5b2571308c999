/*
 * Runs the connection code against real Git repositories in a temporary home, without contacting
 * the host. The helpers read the shared `folder`, `workspace` and `place` when they are called, so
 * a test moves on to another project by reassigning them. Each folder name comes from a counter
 * that is never reset, which keeps the tests from seeing each other's repositories.
 */
import { rename, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { connectHandoffFolderToVostrelGit, type VostrelGitSetup } from './managed-repository';
import { createTemporaryHome, write } from './source-fixture';
import { createVostrelGitSourceHost } from './source-host';
import { type HandoffWorkspace, openHandoffWorkspace } from './workspace';

const host = createVostrelGitSourceHost({
  projectId: 'proj_ab0123456789',
  token: 't',
  certificate: null,
  baseUrl: 'https://git.example',
});

let home: string;
let close: () => Promise<void>;
let folder: string;
let workspace: HandoffWorkspace;
let place: VostrelGitSetup;
let folders = 0;

const git = (...args: string[]) => runGit(args, folder);
const prepare = () => connectHandoffFolderToVostrelGit(workspace, place);
const commit = async (text: string, at = folder) => {
  await write(at, { 'a.txt': text });
  await runGit(['add', '-A'], at);
  await runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', text], at);
  return runGit(['rev-parse', 'HEAD'], at);
};
const init = async (at = folder) => {
  await write(at, { 'a.txt': '' });
  await runGit(['init', '-q', '-b', 'main'], at);
};

beforeAll(async () => {
  ({ home, close } = await createTemporaryHome());
});
// Only picks the paths. The folder doesn't exist yet, so a test that calls `prepare` first also
// covers its creation.
beforeEach(() => {
  folder = join(home, `project-${folders++}`);
  workspace = openHandoffWorkspace(folder, host);
  const connection = { remoteUrl: host.url, credentialHelper: '' };
  place = { connection, legacyRepositoryPath: `${folder}.forge.git` };
});
afterAll(() => close());

it('connectHandoffFolderToVostrelGit connects an empty folder or a new project to Vostrel Git', async () => {
  await prepare();
  expect(await git('config', 'vostrel.managed')).toBe('true');
  expect(await git('symbolic-ref', '--short', 'HEAD')).toBe('main');
  expect(await git('remote', 'get-url', 'origin')).toBe(host.url);
  // Connecting again must succeed, now that the repository and its remote exist.
  await prepare();

  folder = join(home, `project-${folders++}`);
  workspace = openHandoffWorkspace(folder, host);
  await init();
  // The only commit is recorded as the starter baseline and has no parent, so the repository
  // counts as a new project although it isn't marked as managed.
  await git('config', 'vostrel.starterBaseline', await commit('First'));
  await prepare();
  expect(await git('remote', 'get-url', 'origin')).toBe(host.url);
});

it("connectHandoffFolderToVostrelGit doesn't change the user's own repositories and remotes", async () => {
  await init();
  await commit('Mine');
  // The same single commit without a recorded baseline counts as the user's own history.
  await expect(prepare()).rejects.toThrow('user-owned Git checkout was left unchanged');
  expect(await git('remote')).toBe('');

  // The mark skips the history check, so this part tests the remotes alone. As `origin` is taken,
  // the connection has to use the name `vostrel`.
  await git('config', 'vostrel.managed', 'true');
  await git('remote', 'add', 'origin', 'https://example.com/mine.git');
  await prepare();
  expect(await git('remote', 'get-url', 'origin')).toBe('https://example.com/mine.git');
  expect(await git('remote', 'get-url', 'vostrel')).toBe(host.url);
  // Changes only the remote's address. The saved destination still names the host, and this
  // mismatch must be reported rather than repaired.
  await git('remote', 'set-url', 'vostrel', 'https://example.com/other.git');
  await expect(prepare()).rejects.toThrow('points to a different repository');

  const link = join(home, 'link');
  await symlink(folder, link);
  const linked = openHandoffWorkspace(link, host);
  await expect(connectHandoffFolderToVostrelGit(linked, place)).rejects.toThrow('symbolic links');
});

it("connectHandoffFolderToVostrelGit imports an earlier Vostrel version's history, but keeps newer commits", async () => {
  const store = join(home, `store-${folders}`);
  await init(store);
  const old = await commit('Old', store);
  // A moved `.git` folder has `HEAD` at its top level, which is how the import recognizes an old
  // repository.
  await rename(join(store, '.git'), place.legacyRepositoryPath);
  await prepare();
  expect(await git('rev-parse', 'main')).toBe(old);
  await commit('New');
  await git('config', '--unset', 'vostrel.migrationComplete');
  const { legacyRepositoryPath: legacyStore } = place;

  folder = join(home, `project-${folders++}`);
  workspace = openHandoffWorkspace(folder, host);
  place = { ...place, legacyRepositoryPath: legacyStore };
  await init();
  await git('config', 'vostrel.managed', 'true');
  // This commit is unrelated to the old history and isn't a starter baseline, so moving `main` to
  // the old commit would lose it.
  const own = await commit('Own');
  await prepare();
  expect(await git('rev-parse', 'main')).toBe(own);
  // The old commit is still fetched under its own refs, and the import is marked as complete even
  // though `main` stayed where it was.
  expect(await git('rev-parse', 'refs/vostrel/migration/heads/main')).toBe(old);
  expect(await git('config', 'vostrel.migrationComplete')).toBe('true');
});
