/*
 * Tests which remote `readVostrelGitCheckout` accepts for a managed checkout, and how
 * `fetchPinnedGitBranch` fetches from it, using real git commands and a local test host. The tests
 * share one project, whose host has the commit `second` while the checkout's tracking branch
 * starts at `first`. A tracking branch at `second` therefore proves that a fetch updated it, and
 * one at `first` that it was left alone. Tests change the checkout's git settings freely, because
 * these are restored before each test.
 */
import { once } from 'node:events';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { generate } from 'selfsigned';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import {
  createHostedTestProject,
  type HostedProject,
} from '../../../../../local/cloud/git-host/git-host-fixture';
import { startTestService, type TestService } from '../../../../../local/cloud/test-service';
import { readVostrelGitCheckout } from './managed-checkout';
import { connectCheckoutToVostrelGit } from './managed-checkout-fixture';
import { fetchPinnedGitBranch } from './pinned-fetch';

let service: TestService;
let project: HostedProject;
let place: { repository: string; url: string };
let first: string;
let second: string;
let git: HostedProject['git'];
let settings: string;

/** The host's main branch is one commit ahead of the checkout's remote-tracking branch. */
beforeAll(async () => {
  service = await startTestService();
  project = await createHostedTestProject(await service.signIn('host'), 'shop');
  ({ git } = project);
  place = await connectCheckoutToVostrelGit(project);
  // Must be read after the checkout is connected, so that the restored settings include the
  // remote.
  settings = await readFile(join(project.work, '.git/config'), 'utf8');
  first = await project.commit('a.txt', 'first');
  second = await project.commit('a.txt', 'second');
  await git('push', '--quiet', 'origin', 'main');
  // Takes the local branch back to `first`, so that only the host's main branch is at `second`.
  await git('reset', '--quiet', '--hard', first);
});
// Undoes changed settings and earlier fetches. HEAD and the working files aren't reset, so a
// detached HEAD carries over into later tests.
beforeEach(async () => {
  await writeFile(join(project.work, '.git/config'), settings);
  await git('update-ref', 'refs/remotes/origin/main', first);
});
afterAll(async () => {
  await project.remove();
  await service.close();
});

const known = () => git('rev-parse', 'refs/remotes/origin/main');
/**
 * Reads the settings anew on each call, so call it after changing them.
 */
async function pinned(authorizedUrl?: string) {
  const managed = await readVostrelGitCheckout(project.work, authorizedUrl);
  if (!managed) throw new Error('The checkout is not managed.');
  return managed.remote;
}
const fetchMain = async () => fetchPinnedGitBranch(project.work, await pinned(), 'main');

describe('the remote of a checkout on Vostrel Git', () => {
  // Each row gives the end of the test's name, the arguments for `git config` and a part of the
  // expected error.
  it.each<[string, (url: string) => string[], string]>([
    ['no name for it', () => ['--unset', 'vostrel.remote'], 'no pinned remote identity'],
    ['another address', (url) => ['remote.origin.url', `${url}x`], 'points to a different'],
    ['a second address', (url) => ['--add', 'remote.origin.url', `${url}x`], 'ambiguous'],
    ['a second remote for Vostrel Git', () => ['vostrel.remote', 'other'], 'missing, ambiguous'],
  ])('is refused if the settings contain %s', async (_name, change, message) => {
    await git('config', ...change(place.url));
    await expect(pinned()).rejects.toThrow(message);
  });

  it.each(['http://', 'https://token@'])(
    'is refused if its address begins with %s',
    async (start) => {
      const url = place.url.replace('https://', start);
      // Changes both settings alike, so that they still agree with each other and the refusal must
      // come from how the address begins.
      for (const key of ['remote.origin.url', 'vostrel.remoteUrl']) await git('config', key, url);
      await expect(pinned()).rejects.toThrow('points to a different repository');
    },
  );

  it('must match the address from the cloud service', async () => {
    // The case of "https" doesn't matter, and the result contains the address from the settings,
    // not the one passed in.
    expect(await pinned(place.url.replace('https', 'HTTPS'))).toEqual({
      name: 'origin',
      url: place.url,
    });
    await expect(pinned('https://elsewhere.test/a.git')).rejects.toThrow('differs from');
  });
});

describe('fetching from a given URL', () => {
  it('updates the remote-tracking branch, even with a detached HEAD', async () => {
    await git('checkout', '--quiet', '--detach');
    expect(await fetchMain()).toBe('refs/remotes/origin/main');
    expect(await known()).toBe(second);
  });

  it('works in a worktree, and runs no hooks', async () => {
    await git('config', 'core.hooksPath', '.git/hooks');
    const hook = join(project.work, '.git/hooks/reference-transaction');
    // If the hook stayed, it could also block `update-ref` before the next test.
    onTestFinished(() => rm(hook));
    const chat = join(project.folder, 'chat');
    await git('worktree', 'add', '-q', chat);
    // Git cancels a ref update if this hook fails, so the fetch could not succeed if the hook ran.
    // It is written after the worktree is added, because adding one creates a branch.
    await writeFile(hook, '#!/bin/sh\nexit 1\n', { mode: 0o755 });
    await fetchPinnedGitBranch(chat, await pinned(), 'main');
    // Worktrees share their remote-tracking branches, so the fetch in `chat` is visible from the
    // main checkout.
    expect(await known()).toBe(second);
  });

  it('returns only the commit if requested, and updates no branch', async () => {
    const options = { returnCommit: true };
    expect(await fetchPinnedGitBranch(project.work, await pinned(), 'main', options)).toBe(second);
    expect(await known()).toBe(first);
  });

  it('creates the remote-tracking branch if it does not exist yet', async () => {
    await git('update-ref', '-d', 'refs/remotes/origin/main');
    // Both fetches may find no branch and try to create it. The one that comes second must accept
    // that the branch already has the fetched commit.
    await Promise.all([1, 2].map(() => fetchMain()));
    expect(await known()).toBe(second);
  });

  it('fails if git’s settings replace the address with one on another host', async () => {
    await git('config', 'url.https://elsewhere.test/.insteadOf', project.origin);
    await expect(fetchMain()).rejects.toThrow('is redirected');
    expect(await known()).toBe(first);
  });

  it('uses the user’s SSH settings for a repository on GitHub, but for no others', async () => {
    const program = join(project.folder, 'ssh');
    // Stands in for SSH: it ignores the requested host and path and serves the checkout itself. No
    // network is needed, and the fetched commit is the checkout's own main branch.
    await writeFile(program, `#!/bin/sh\nexec git-upload-pack '${project.work}'`, { mode: 0o755 });
    await git('config', 'core.sshCommand', program);
    const url = 'https://github.com/Ada/shop.git';
    const leadTo = (place: string) =>
      git('config', '--replace-all', `url.${place}.insteadOf`, 'https://github.com/Ada/');
    const fetching = () =>
      fetchPinnedGitBranch(project.work, { name: 'origin', url }, 'main', { returnCommit: true });
    // "ada" and "Ada" count as the same owner, so this redirect is allowed, whereas "eve" below is
    // another repository.
    await leadTo('git@github.com:ada/');
    expect(await fetching()).toBe(await git('rev-parse', 'main'));
    // Each target has its own section, so without this the old rule would remain beside the new
    // one for the same address.
    await git('config', '--remove-section', 'url.git@github.com:ada/');
    await leadTo('git@github.com:eve/');
    await expect(fetching()).rejects.toThrow('is redirected');
  });

  it('does not follow redirects from the host', async () => {
    const { cert, private: key } = await generate([{ name: 'commonName', value: 'Elsewhere' }]);
    const asked: string[] = [];
    const server = createServer({ cert, key }, ({ url = '' }, answer) => {
      // Replaces the last two parts of the real address with the requested path, so the redirect
      // leads to the real repository. Git could fetch from there if it followed the redirect, and
      // the test would then fail.
      asked.push(url);
      answer.writeHead(302, { Location: place.url.replace(/\/[^/]*\/[^/]*$/, url) }).end();
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const url = place.url.replace(project.origin, origin);
    // Git would otherwise reject the self-signed certificate before it sends a request, and the
    // redirect would go untested.
    await git('config', `http.${origin}/.sslVerify`, 'false');
    const fetching = fetchPinnedGitBranch(project.work, { name: 'origin', url }, 'main');
    await expect(fetching).rejects.toThrow('Could not fetch the selected Git branch.');
    expect(asked).toHaveLength(1);
    server.close();
  });

  it("keeps all of the user's stashes, even if the fetch triggers git's garbage collection", async () => {
    // Creates two stashes. Only the newer one has a ref, so garbage collection could delete the older one.
    for (const text of ['one', 'two']) {
      await writeFile(join(project.work, 'a.txt'), text);
      await git('stash', '--quiet');
      // Packs the new objects after each stash, which leaves more than one pack and so exceeds the
      // limit set below.
      await git('repack', '--quiet');
    }
    // Limits git to one pack, so that the fetch triggers garbage collection.
    await git('config', 'gc.autoPackLimit', '1');
    // Deletes unreachable objects at once. By default, git would spare recent ones, and the loss
    // of a stash would go unnoticed.
    await git('config', 'gc.pruneExpire', 'now');
    // Keeps garbage collection in the foreground, so that it has finished before the stash is
    // checked.
    await git('config', 'gc.autoDetach', 'false');
    await fetchMain();
    expect(await git('show', 'stash@{1}:a.txt')).toBe('one');
  });
});
