/*
 * Tests which remote-tracking refs count as existing once the remote has been asked for its
 * branches. The checkout and its `origin`, a bare repository, are real and lie in a temporary
 * folder. `updateRemoteBranches` records the missing branches in module memory, and
 * `createRemoteRefArguments` and `getRemoteTrackingRefs` compare that record with the refs that
 * git knows, so an update has to come before the reads. Slow remotes are simulated with a shell
 * command in place of git's upload-pack.
 */
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import {
  createRemoteRefArguments,
  getRemoteTrackingRefs,
  updateRemoteBranches,
} from './remote-branches';

let checkout: string;
let origin: string;
const git = (...args: string[]) => runGit(args, checkout);
const findMainBranch = async () => 'main';
const getHost = () => ({ checkout, remotes: ['origin'] });
/** Lists the remote-tracking refs that `createRemoteRefArguments` selects. */
async function listSelectedRefs(): Promise<string[]> {
  // The selection is either `--exclude` options with `--remotes`, or plain ref names. `rev-parse`
  // resolves both to full names, so the tests can compare them alike.
  const selection = await createRemoteRefArguments(getHost());
  return (await git('rev-parse', '--symbolic-full-name', ...selection)).split('\n');
}

beforeEach(async () => {
  const home = await createTemporaryFolder(onTestFinished);
  checkout = join(home, 'shop');
  origin = join(home, 'origin');
  await mkdir(checkout);
  await makeRepository(checkout);
  await setGitIdentity(checkout);
  await runGit(['init', '-q', '--bare', '-b', 'main', origin], home);
  await git('remote', 'add', 'origin', origin);
  await git('push', '-q', 'origin', 'main', 'main:old', 'main:draft');
});

describe('after a branch was deleted on the remote', () => {
  beforeEach(async () => {
    // Deleting the branch inside the bare repository leaves the checkout's
    // `refs/remotes/origin/old` in place, so only asking the remote reveals that it is gone.
    await runGit(['--git-dir', origin, 'branch', '-q', '-D', 'old'], origin);
    await updateRemoteBranches(getHost(), { findMainBranch });
  });

  it('a branch that was pushed since then counts as existing, but not the deleted one', async () => {
    await git('push', '-q', 'origin', 'main:idea');
    const refs = ['draft', 'idea', 'main'].map((name) => `refs/remotes/origin/${name}`);
    expect(await listSelectedRefs()).toEqual(refs);
    expect(await getRemoteTrackingRefs(getHost(), ['draft', 'idea', 'main', 'old'])).toEqual(refs);
  });

  it('the deleted branch counts as existing again once it has been pushed with new commits', async () => {
    // The new commit matters: `old` is recorded as missing at its former commit, and would still
    // match that record if the same commit were pushed again.
    await commitFile(checkout, 'new.txt', 'new');
    await git('push', '-q', 'origin', 'main:old');
    expect(await getRemoteTrackingRefs(getHost(), ['old'])).toEqual(['refs/remotes/origin/old']);
  });
});

it('if the remote does not respond in time, only the main branch counts as existing', async () => {
  await git('config', 'remote.origin.uploadpack', 'sleep 20; git-upload-pack');
  await updateRemoteBranches(getHost(), { findMainBranch, timeoutMs: 100 });
  expect(await listSelectedRefs()).toEqual(['refs/remotes/origin/main']);

  await git('config', '--unset', 'remote.origin.uploadpack');
  await updateRemoteBranches(getHost(), { findMainBranch });
  // With nothing missing, the short form returns, which shows that the second update replaced the
  // record of the first.
  expect(await createRemoteRefArguments(getHost())).toEqual(['--remotes=origin']);
});

it('a branch that has changed on the remote counts as existing once it is fetched, even if that takes longer than the time limit', async () => {
  const changed = await git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'Changed');
  // Pushing to the path instead of to `origin` leaves the tracking ref of `draft` at the old
  // commit, so the update has something to fetch.
  await git('push', '-q', origin, `${changed}:refs/heads/draft`);
  const [listed, fetching, continued] = ['listed', 'fetching', 'continued'].map((name) =>
    join(origin, name),
  );
  // The first request lists the branches. The second one, which fetches, waits until the test continues.
  const wait = `touch '${fetching}'; while [ ! -e '${continued}' ]; do sleep 0.1; done`;
  const command = `if [ -e '${listed}' ]; then ${wait}; fi; touch '${listed}'; git-upload-pack`;
  await git('config', 'remote.origin.uploadpack', command);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const updating = updateRemoteBranches(getHost(), { findMainBranch });
    // Polling moves the fake clock forward too, so this wait stays below the update's limit of
    // 10,000 ms.
    await vi.waitUntil(() => existsSync(join(origin, 'fetching')), 9000);
    await vi.advanceTimersByTimeAsync(10_000);
    await updating;
  } finally {
    vi.useRealTimers();
  }
  const refs = ['draft', 'main', 'old'].map((name) => `refs/remotes/origin/${name}`);
  // `draft` is known to have changed but isn't fetched yet, so it counts as missing. `old` is
  // confirmed as unchanged.
  expect(await listSelectedRefs()).toEqual(refs.slice(1));
  await writeFile(join(origin, 'continued'), '');
  // No further update is needed: the fetch moves `draft` to a commit that differs from the
  // recorded one.
  await vi.waitFor(async () => expect(await listSelectedRefs()).toEqual(refs), 20_000);
});
