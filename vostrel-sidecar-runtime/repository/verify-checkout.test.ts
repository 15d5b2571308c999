/*
 * Runs the check against a real git repository in a temporary folder. The cases share it and each
 * overwrites the URL of `origin`, so they must run one after another.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { runGit } from '../../base/node/git/run-git-fixture';
import { verifyCheckoutFolderAndRemote } from './verify-checkout';

const REPOSITORY = {
  canonical_url: 'https://github.com/Ada/Shop.git',
  repositoryId: '7',
  provider: 'github',
};

let root: string;
/**
 * The fixture takes the arguments first, whereas `RunGit` takes the folder first.
 */
const git = (folder: string, args: readonly string[]) => runGit(args, folder);
beforeAll(async () => {
  // The check compares `root` with a resolved path, so a symbolic link in it would make the cases
  // fail.
  root = await realpath(await mkdtemp(join(tmpdir(), 'verify-')));
  await git(root, ['init', '--quiet']);
  await git(root, ['remote', 'add', 'origin', 'https://example.com']);
});
afterAll(() => rm(root, { recursive: true }));

// Null stands for a rejection. Accepted URLs come back as HTTPS in the remote's own
// capitalization, so `ada/Shop` stays as it is although the repository is `Ada/Shop`.
it.each([
  ['https://github.com/Ada/Shop.git', 'https://github.com/Ada/Shop.git'],
  ['https://github.com/ada/shop', 'https://github.com/ada/shop.git'],
  ['git@github.com:ada/Shop.git', 'https://github.com/ada/Shop.git'],
  ['ssh://git@github.com/Ada/Shop.git', 'https://github.com/Ada/Shop.git'],
  ['https://ada@github.com/Ada/Shop/', 'https://github.com/Ada/Shop.git'],
  ['http://github.com/Ada/Shop.git', 'https://github.com/Ada/Shop.git'],
  ['git@GitHub.com:Ada/Shop', 'https://github.com/Ada/Shop.git'],
  ['https://github.com/eve/shop.git', null],
  ['https://example.com/ada/shop.git', null],
  ['git@example.com:Ada/Shop.git', null],
  ['/ada/shop.git', null],
])(
  'verifyCheckoutFolderAndRemote accepts the remote URL %s, and returns the canonical URL %s',
  async (url, canonicalUrl) => {
    // No separate push URL is set, so git reports this one for pushing too.
    await git(root, ['remote', 'set-url', 'origin', url]);
    const verified = verifyCheckoutFolderAndRemote(root, root, REPOSITORY, git);
    if (canonicalUrl) expect(await verified).toMatchObject({ canonicalUrl });
    else await expect(verified).rejects.toMatchObject({ code: 'REMOTE_MISMATCH' });
  },
);
