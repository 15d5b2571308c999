/*
 * Checks how a raw pull request record is recognized, converted and judged before a merge, without
 * a server. One valid record is the baseline, and the table rows replace a few of its properties,
 * so a failing row points to the rule that broke.
 */
import { expect, it } from 'vitest';
import {
  convertVostrelGitPr,
  findVostrelGitMergeObstacle,
  isOpenPullRequestWithHead,
  matchesPr,
} from './managed-pull-request';

const repository = '01/proj_0123456789ab';
const target = { repository, branch: 'shop', base: 'main' };
const SHA = 'a1'.repeat(20);
/**
 * The defaults fit the target, so a call names the ref and whatever should differ.
 */
const side = (ref: string, full_name = repository, sha = SHA) => ({
  ref,
  sha,
  repo: { full_name },
});
const PR = {
  number: 7,
  html_url: 'https://host/7',
  title: 'A shop',
  state: 'open',
  mergeable: true,
  head: side('shop'),
  base: side('main'),
};

// The booleans are the expected results of matchesPr and isOpenPullRequestWithHead. Rows with true
// and false show that the first ignores commit, state and draft, which the second checks as well.
it.each<[string, unknown, boolean, boolean]>([
  ['the expected one', PR, true, true],
  ['one from a fork', { ...PR, head: side('shop', '02/other') }, false, false],
  ['one into another repository', { ...PR, base: side('main', '02/other') }, false, false],
  ['one of another branch', { ...PR, head: side('shops') }, false, false],
  ['one into another branch', { ...PR, base: side('master') }, false, false],
  ['an older commit', { ...PR, head: side('shop', repository, 'b2'.repeat(20)) }, true, false],
  ['a closed one', { ...PR, state: 'closed' }, true, false],
  ['a merged one whose state is still “open”', { ...PR, merged_at: '2026-01-01' }, true, false],
  ['a draft', { ...PR, draft: true }, true, false],
  ['no pull request at all', null, false, false],
  ['a response without branches', { number: 7 }, false, false],
])(
  'a pull request is recognized as the expected one, and as open at the expected commit: %s',
  (_name, pr, matches, isOpen) => {
    expect(matchesPr(pr, target)).toBe(matches);
    expect(isOpenPullRequestWithHead(pr, target, SHA)).toBe(isOpen);
  },
);

// The merged row also has mergeable set to false and still expects null, because the merged state
// is tested before conflicts.
it.each<[string, object, string | null]>([
  ['can be merged', {}, null],
  ['was merged', { merged: true, state: 'closed', mergeable: false }, null],
  ['was closed', { state: 'closed' }, 'was closed without being merged'],
  ['has conflicts', { mergeable: false }, 'conflicts with main'],
  ['belongs to another repository', { base: side('main', '02/other') }, 'does not belong'],
  ['has a longer commit id', { head: side('shop', repository, 'a'.repeat(64)) }, 'could not be'],
])(
  'the check before a merge returns the reason against it, or null, for a pull request that %s',
  (_name, change, reason) => {
    const found = findVostrelGitMergeObstacle({ ...PR, ...change }, repository);
    if (reason) expect(found).toContain(reason);
    else expect(found).toBeNull();
  },
);

it('a pull request on Vostrel Git is converted to the format that is used for all hosts', () => {
  // The record has no draft or url_aliases, which become false and an empty list. The owner 01 is
  // the part of 01/proj_0123456789ab before the slash.
  expect(convertVostrelGitPr(PR, repository)).toEqual({
    number: 7,
    url: 'https://host/7',
    urlAliases: [],
    title: 'A shop',
    state: 'OPEN',
    draft: false,
    baseBranch: 'main',
    headBranch: 'shop',
    headSha: SHA,
    repository,
    headOwner: '01',
    headSync: 'confirmed',
  });
});
