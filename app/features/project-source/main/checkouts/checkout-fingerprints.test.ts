/*
 * Compares the fingerprints of three kinds of checkout with fixed digests. The fingerprints are
 * computed while the case table is built, so the test body only adds the `sha256:` prefix to the
 * expected digests and compares.
 */
import { expect, it } from 'vitest';
import {
  createGitHubCheckoutFingerprints,
  createLocalCheckoutFingerprints,
  createNonGitHubCheckoutFingerprints,
  createRepositoryFingerprint,
} from './checkout-fingerprints';

const FOLDER = '/home/ada/shop';
/**
 * Shared by two expectations, because the remote fingerprint of a GitHub checkout depends on the
 * host and the lower-cased name, but not on the folder.
 */
const ON_GITHUB = '646d979f71cd592bd8e6ecf9226cbbd408a1cb6be8561d7837c53940947f7e91';

// These hashes were computed with `sha256sum`. They must not change, because the cloud service has stored them.
it.each([
  [
    'a folder without an origin',
    createLocalCheckoutFingerprints(FOLDER),
    '84e6c37bf8ab5c8341f99da5496eddec8ef10b496ea0f2b252e3da476a631a7b',
    '4a69e2bcda3907b8dc9b26e5a3d0a2d6bc5d1f4c0af9afa2860477fb42e593b3',
  ],
  [
    'an origin on another host',
    createNonGitHubCheckoutFingerprints(FOLDER, ' https://Git.example/A/b.git\n'),
    '9fd486c0416f41d42fd794b6ae1d03897f9a16a87e1ce28f25b66324599dcddf',
    '08ec5ccf239edf69049ee07d557afcae6ef6777c8fc5881d44fd251707d58020',
  ],
  [
    'a repository on GitHub',
    createGitHubCheckoutFingerprints(FOLDER, `${FOLDER}/.git`, 'github.com', 'Ada/Shop'),
    ON_GITHUB,
    '48fddfaa3416e3d2ad1336fa4c94ee11ba287c24c9e55b4f1a3947f438699689',
  ],
])(
  'the fingerprints don’t differ from those that the cloud service has stored: %s',
  (_case, fingerprints, remote, root) => {
    expect(fingerprints).toEqual({
      git_remote_fingerprint: `sha256:${remote}`,
      git_root_fingerprint: `sha256:${root}`,
    });
    // “Ada/Shop” in the table and “ada/shop” here must give the same hash.
    expect(createRepositoryFingerprint('github.com', 'ada/shop')).toBe(`sha256:${ON_GITHUB}`);
  },
);
